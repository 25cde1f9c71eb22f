const LOOPBACK = /^(127(\.(25[0-5]|2[0-4]\d|[01]?\d?\d)){3}|::1|(0:){7}1)$/;

/**
 * Removes this machine's addresses in its network from the answer. A viewer on the same machine still gets
 * the loopback addresses.
 */
export function sanitizeAnswerSdp(answer: string, offer: string): string {
  const isLocal = candidatesOf(offer).some(({ type, address }) => type && LOOPBACK.test(address));
  const isPublic = (line: string) => {
    const { type, address } = parseCandidate(line);
    if (type !== 'host') return type !== '';
    return /\.local$/i.test(address) || (isLocal && LOOPBACK.test(address));
  };
  const lines = answer.split(/\r?\n/);
  const kept = lines.filter((line) => !isCandidate(line) || isPublic(line));
  if (kept.length < lines.length && !kept.some(isCandidate)) {
    throw new Error('No usable ICE candidates in answer');
  }
  return kept.map(withoutOwnAddress).join(answer.includes('\r\n') ? '\r\n' : '\n');
}

/** Overwrites the removed addresses where other lines repeat them. A connection needs only the candidates. */
const withoutOwnAddress = (line: string) =>
  line
    .replace(/^c=IN IP[46] .*/, 'c=IN IP4 0.0.0.0')
    .replace(/^(a=candidate:.*) raddr \S+ rport \d+/, '$1 raddr 0.0.0.0 rport 0');

const isCandidate = (line: string) => line.startsWith('a=candidate:');
const candidatesOf = (sdp: string) => sdp.split(/\r?\n/).filter(isCandidate).map(parseCandidate);

function parseCandidate(line: string): { address: string; type: string } {
  const [, , , , address = '', , keyword = '', type = ''] = line.split(' ');
  return {
    address: address.trim().toLowerCase(),
    type: keyword.toLowerCase() === 'typ' ? type.toLowerCase() : '',
  };
}
