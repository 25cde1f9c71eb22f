import { generateKeyPairSync, randomUUID, sign } from 'node:crypto';

/** A remote device with a key, by which it signs its offers. */
export class ViewerDevice {
  readonly #key = generateKeyPairSync('ec', { namedCurve: 'P-256' });

  /** The proof that belongs into an offer. */
  proof(sdp: string, root: string, nonce: string = randomUUID()) {
    const fingerprint = sdp.match(/^a=fingerprint:(.*?)\r?$/m)?.[1];
    const signed = Buffer.from(`vmr-computer-view-v1\n${nonce}\n${root}\n${fingerprint}`);
    return {
      publicKeySpki: this.#key.publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
      nonce,
      signature: sign('sha256', signed, this.#key.privateKey).toString('base64'),
      label: 'A phone',
    };
  }
}
