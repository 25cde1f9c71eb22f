/**
 * Replaces WebAuthn functions in the page's own world, before any of its scripts run. The functions are sent
 * there as source text, one by one, so they use only their arguments. The page may replace globals later and
 * observe their use. So everything that could reveal the application goes through functions that were saved in
 * time, and never through the page's promises.
 */
import type { CableAssertionRequest, CableAssertionResult } from '../assertionTypes.ts';
import {
  isUnfulfillableWebAuthnAssertion,
  shouldUseCableWebAuthnAssertion,
} from './assertionRoute.ts';
import { randomText } from './randomText.ts';

/**
 * With `never[]` as parameters, a function of any signature fits this type.
 */
type Native = (...args: never[]) => unknown;
/**
 * Has the parameters of a proxy's `apply` trap, in the same order, so `poseAs` can use such a
 * function as the trap directly.
 */
type Call = (native: Native, self: unknown, args: unknown[]) => unknown;
type Taken = ReturnType<typeof takeNatives>;

/** A request of the replaced functions to `guestWebAuthn.page.ts`. It is sent with an id. */
export type PortRequest =
  | { type: 'check-cable-available' }
  | { type: 'get-cable-assertion'; request: CableAssertionRequest }
  | { type: 'cancel-cable-assertion'; requestId: string };

/**
 * The id is that of the request. Replies may arrive in another order than the requests.
 */
export type PortReply =
  | { id: number; ok: true; result: unknown }
  | { id: number; ok: false; errorName: string; errorMessage: string };

/**
 * A function that `replaceWebAuthn` needs from this module must be listed here and called through
 * `given`. Imports and helpers of the module don't exist in the page's world.
 */
const parts = {
  takeNatives,
  openBridge,
  toCredential,
  randomText,
  shouldUseCableWebAuthnAssertion,
  isUnfulfillableWebAuthnAssertion,
};

/** Builds the script for the page's world. Without a token it can't reach the application, and so no phone. */
export function buildWebviewWebAuthnMainWorldScript(handshakeToken: string): string {
  // Each function turns into its source text, as in `randomText: function randomText() {…}`. The
  // array is then put into the braces below, which joins its items with commas and so makes an
  // object literal.
  const sources = Object.entries(parts).map(([name, part]) => `${name}: ${part}`);
  return `(${replaceWebAuthn})({${sources}}, ${JSON.stringify(handshakeToken)})`;
}

function replaceWebAuthn(given: typeof parts, handshakeToken: string): void {
  const { CredentialsContainer, PublicKeyCredential } = window;
  // Browsers leave out `PublicKeyCredential` on insecure pages, where there is nothing to replace.
  if (window !== top || !PublicKeyCredential) return;
  const taken = given.takeNatives();
  const { apply, replace, errorOf, toText, listOf } = taken;
  const { addEventListener: listen, removeEventListener: unlisten } = EventTarget.prototype;
  // Undefined without a token, and also if no port arrived. `hasHybrid` then yields false, so no
  // request is routed to `signIn`.
  const ask = handshakeToken ? given.openBridge(taken, handshakeToken) : undefined;
  const aborted = () => errorOf('AbortError', 'The operation was aborted.');

  let availability: Promise<boolean> | undefined;
  const hasHybrid = async () => {
    // Kept for the life of the document, so calls at the same time share one question. A failed
    // reply counts as false.
    availability ??= new taken.Promise<boolean>((resolve) => {
      if (!ask) return resolve(false);
      ask({ type: 'check-cable-available' }, (reply) => resolve(reply.ok && !!reply.result));
    });
    return availability;
  };
  // Read now, before the page can replace it. Unlike the phone's availability, the answer isn't
  // kept but asked for anew each time.
  const askPlatform: Native =
    PublicKeyCredential.isUserVerifyingPlatformAuthenticatorAvailable ?? (async () => false);
  const hasPlatform = async () => !!(await apply(askPlatform, PublicKeyCredential, []));

  // Keeps undefined as it is, since the template would turn it into the text 'undefined'. Other
  // values become text, as in Chromium's own conversion.
  const textOf = (value: unknown) => (value === undefined ? value : `${value}`);
  /** Copies the page's options at once, as their getters may return something else the next time. */
  const read = (options: PublicKeyCredentialRequestOptions) => {
    // Reads each member a single time. Numbers and texts are converted too: a timeout of '60000'
    // becomes 60000.
    const { challenge, rpId, timeout, userVerification, allowCredentials } = options;
    return {
      challenge,
      rpId: textOf(rpId),
      timeout: timeout === undefined ? timeout : +timeout,
      userVerification: textOf(userVerification),
      allowCredentials:
        allowCredentials &&
        listOf(allowCredentials, ({ id, transports }) => ({
          id,
          transports: transports && listOf(transports, (transport) => `${transport}`),
        })),
    };
  };

  const signIn = (publicKey: ReturnType<typeof read>, signal: AbortSignal | undefined) => {
    // Names this sign-in for a later cancellation. It is separate from the ids that `openBridge`
    // gives to messages.
    const requestId = given.randomText();
    // Bytes become base64url text here, outside the promise below. If the page passed something
    // else, `toText` throws, and the replaced async `get` rejects with that TypeError.
    const request = {
      requestId,
      rpId: publicKey.rpId,
      challengeBase64Url: toText(publicKey.challenge),
      allowCredentials:
        publicKey.allowCredentials &&
        listOf(publicKey.allowCredentials, ({ id, transports }) => ({
          idBase64Url: toText(id),
          transports,
        })),
      userVerification: publicKey.userVerification,
      timeoutMs: publicKey.timeout,
    };
    return new taken.Promise((resolve, reject) => {
      // Only tells the application. The promise is settled by the reply to the sign-in itself,
      // which then finds `signal.aborted` set and rejects with an AbortError.
      const cancel = () => ask?.({ type: 'cancel-cable-assertion', requestId }, () => {});
      if (signal) apply(listen, signal, ['abort', cancel, { once: true }]);
      const stopListening = () => signal && apply(unlisten, signal, ['abort', cancel]);
      // The signal may have been aborted while `get` waited for the availability answers. Its
      // event has then already fired and won't reach the new listener, so the request would be
      // sent with no way to cancel it.
      if (signal?.aborted) {
        stopListening();
        return reject(aborted());
      }
      // A successful reply resolves the promise even if the signal was aborted in the meantime.
      ask?.({ type: 'get-cable-assertion', request }, (reply) => {
        stopListening();
        if (reply.ok) {
          // This runs in the port's message handler, where an exception wouldn't reach the
          // promise. Without the catch, an answer that can't be decoded would leave the page
          // waiting forever.
          try {
            resolve(given.toCredential(taken, reply.result as CableAssertionResult));
          } catch (error) {
            reject(error);
          }
        } else if (signal?.aborted) reject(aborted());
        else reject(errorOf(reply.errorName, reply.errorMessage));
      });
    });
  };

  // Matches `isUnfulfillableWebAuthnAssertion`, which turns down conditional requests when there
  // is no platform authenticator.
  replace(PublicKeyCredential, 'isConditionalMediationAvailable', hasPlatform);
  replace(PublicKeyCredential, 'getClientCapabilities', async (native, self, args) => {
    // All three questions start before the first `await`, so they run side by side.
    const asked = apply(native, self, args);
    const platform = hasPlatform();
    const hybridTransport = hasHybrid();
    const capabilities = (await asked) as object;
    const isHere = await platform;
    // Later keys win over the native ones. With a reachable phone but no platform authenticator,
    // `hybridTransport` is true while `conditionalGet` is false.
    return {
      ...capabilities,
      conditionalCreate: isHere,
      conditionalGet: isHere,
      hybridTransport: await hybridTransport,
      passkeyPlatformAuthenticator: isHere,
      userVerifyingPlatformAuthenticator: isHere,
    };
  });
  replace(CredentialsContainer?.prototype, 'get', async (native, self, args) => {
    const options = args[0] as CredentialRequestOptions | undefined;
    const publicKey = options?.publicKey;
    // "immediate" asks for passkeys on this computer alone.
    const isImmediate = (options as { uiMode?: string } | undefined)?.uiMode === 'immediate';
    // Chromium gets the original arguments, so other kinds of credentials work as before.
    if (!publicKey || isImmediate) return apply(native, self, args);
    const { signal, mediation } = options;
    if (signal?.aborted) throw aborted();
    // Copied before the first `await`, so the route and the phone's request don't depend on
    // members that the page reassigns while the questions run.
    const asked = { mediation, publicKey: read(publicKey) };
    const hybrid = hasHybrid();
    const isHere = await hasPlatform();
    // For example, a credential with only 'hybrid' goes to the phone if one can be reached, and
    // fails below at once if not. One with 'internal' and 'hybrid' goes to Chromium if this
    // computer has an authenticator, and otherwise to the phone if that can be reached.
    if (given.shouldUseCableWebAuthnAssertion(asked, isHere, await hybrid)) {
      return signIn(asked.publicKey, signal);
    }
    if (given.isUnfulfillableWebAuthnAssertion(asked, isHere)) {
      throw errorOf('NotAllowedError', 'The operation either timed out or was not allowed.');
    }
    return apply(native, self, args);
  });
}

/** Saves native functions before a script of the page can replace them. */
function takeNatives() {
  // Natives are called through this saved `Reflect.apply`, because `call` and `apply` of functions
  // are looked up on a prototype that the page can change.
  const { apply } = Reflect;
  const { create, defineProperty, getOwnPropertyDescriptor } = Object;
  const { PublicKeyCredential, AuthenticatorAssertionResponse } = window;
  // Later code must use `globals.Proxy` and so on. A bare name would be looked up at the time of
  // the call, when the page may have replaced it.
  const globals = { DOMException, TypeError, Uint8Array, DataView, Promise, Proxy };
  // `isView`, `Array.from` and `fromBase64` work without their owner as `this`. `toBase64` needs
  // the bytes as `this`, so it goes through `apply`.
  const { isView } = ArrayBuffer;
  const { from: listOf } = Array;
  const { fromBase64 } = Uint8Array;
  const { toBase64 } = Uint8Array.prototype;
  const alphabet = 'base64url';

  /** A function that looks to the page like the native one. */
  const poseAs = (native: Native, call: Call) =>
    new globals.Proxy(native, { __proto__: null, apply: call } as ProxyHandler<Native>);
  const replace = (owner: object | undefined, name: string, call: Call) => {
    // Only an own method is replaced. One that the browser lacks stays missing, so the page can't
    // notice an addition.
    const native = owner && getOwnPropertyDescriptor(owner, name)?.value;
    // Giving only `value` keeps the property's other attributes, such as `enumerable`, as they
    // were.
    if (native) defineProperty(owner, name, { value: poseAs(native, call) });
  };
  const errorOf = (name: string, message: string): Error => {
    const error =
      name === 'TypeError'
        ? new globals.TypeError(message)
        : new globals.DOMException(message, name);
    // The stack would show the functions of this script.
    if (error.stack) error.stack = `${name}: ${message}`;
    return error;
  };
  const toBytes = (source: BufferSource) => {
    try {
      // `DataView` accepts only buffers, also those of other frames.
      const view = isView(source) ? source : new globals.DataView(source);
      // Covers just the part that the view shows: for a view of 16 bytes at offset 4, bytes 4 to
      // 19 of the buffer. The memory is shared, not copied.
      return new globals.Uint8Array(view.buffer, view.byteOffset, view.byteLength);
    } catch {
      // Whatever went wrong, such as a text in place of a buffer, the page sees one plain
      // TypeError.
      throw errorOf('TypeError', 'Expected BufferSource');
    }
  };
  // Leaves out the padding: the single byte 0xFF becomes `_w`, not `_w==`.
  const toText = (source: BufferSource) =>
    apply(toBase64, toBytes(source), [{ __proto__: null, alphabet, omitPadding: true }]) as string;
  // The decoded array has a buffer of exactly its own length, so the whole buffer can be handed to
  // the page.
  const toBuffer = (text: string) =>
    fromBase64(text, { __proto__: null, alphabet } as { alphabet: 'base64url' }).buffer;
  return {
    PublicKeyCredential,
    AuthenticatorAssertionResponse,
    Promise: globals.Promise,
    apply,
    create,
    getOwnPropertyDescriptor,
    poseAs,
    replace,
    errorOf,
    toText,
    toBuffer,
    listOf,
  };
}

/** Gets a port to the preload script. That answers during the dispatch, so no other script ever sees the port. */
function openBridge({ apply, create, getOwnPropertyDescriptor }: Taken, token: string) {
  let port: MessagePort | undefined;
  const take = (event: MessageEvent) => {
    // Messages from other frames, with other data or without a port are left for the page's own
    // listeners.
    if (event.source !== window || event.data !== token || !event.ports[0]) return;
    event.stopImmediatePropagation();
    port = event.ports[0];
  };
  // The order matters. The listener must be in place before the token event goes out, and
  // `dispatchEvent` returns only after the preload script has answered, so `port` is set by the
  // next line.
  addEventListener('message', take, true);
  dispatchEvent(new Event(token));
  removeEventListener('message', take, true);
  if (!port) return undefined;

  // Has no prototype, so a setter that the page defines on `Object.prototype` can't catch the
  // callbacks.
  const waiting: Record<number, (reply: PortReply) => void> = create(null);
  let lastId = 0;
  // Bound now, so a later replacement of `postMessage` on the prototype sees no requests.
  const post = port.postMessage.bind(port);
  // The page could replace the `data` getter and read the replies, so the saved one is used.
  const dataOf = getOwnPropertyDescriptor(MessageEvent.prototype, 'data')?.get as Native;
  port.onmessage = (event) => {
    const reply = apply(dataOf, event, []) as PortReply;
    const answer = waiting[reply.id];
    // Removed before the call, so each callback runs at most once and a repeated reply is ignored.
    delete waiting[reply.id];
    answer?.(reply);
  };
  return (request: PortRequest, answer: (reply: PortReply) => void) => {
    // If a sign-in is message 2 and its cancellation message 3, reply 3 may come first, and 2
    // keeps waiting for its own.
    lastId += 1;
    waiting[lastId] = answer;
    post({ ...request, id: lastId });
  };
}

/** Turns the phone's answer into the credential that Chromium would have returned. */
function toCredential(taken: Taken, result: CableAssertionResult) {
  const { PublicKeyCredential, AuthenticatorAssertionResponse, create, poseAs, toBuffer } = taken;
  const type = 'public-key';
  const authenticatorAttachment = 'cross-platform';
  // The texts are kept beside the decoded buffers, because `toJSON` returns them unchanged.
  const { id, rawIdBase64Url, userHandleBase64Url: userHandle } = result;
  const { clientDataJSONBase64Url: clientDataJSON, signatureBase64Url: signature } = result;
  const { authenticatorDataBase64Url: authenticatorData } = result;
  // Makes a read-only own property. The null prototype keeps out attributes such as `get` that the
  // page may have put on `Object.prototype`.
  const shown = (value: unknown) => ({ __proto__: null, value, enumerable: true });
  const does = (name: 'toJSON' | 'getClientExtensionResults', call: () => object) => ({
    __proto__: null,
    // Common libraries replace these methods, as they can with Chromium's credentials.
    writable: true,
    value: poseAs(PublicKeyCredential.prototype[name] ?? call, call),
  });
  // The prototype makes `instanceof` work, but its getters would throw for an object that the
  // browser didn't create. Own properties hide them. A null user handle stays null.
  const response = create(AuthenticatorAssertionResponse?.prototype ?? {}, {
    clientDataJSON: shown(toBuffer(clientDataJSON)),
    authenticatorData: shown(toBuffer(authenticatorData)),
    signature: shown(toBuffer(signature)),
    userHandle: shown(userHandle === null ? null : toBuffer(userHandle)),
  });
  // Built like the response: the native prototype with own properties over its getters.
  return create(PublicKeyCredential.prototype, {
    id: shown(id),
    rawId: shown(toBuffer(rawIdBase64Url)),
    type: shown(type),
    authenticatorAttachment: shown(authenticatorAttachment),
    response: shown(response),
    getClientExtensionResults: does('getClientExtensionResults', () => ({})),
    toJSON: does('toJSON', () => ({
      id,
      rawId: rawIdBase64Url,
      type,
      authenticatorAttachment,
      response: { clientDataJSON, authenticatorData, signature, userHandle },
      clientExtensionResults: {},
    })),
  });
}
