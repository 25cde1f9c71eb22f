/** Filters the ICE candidates of a session description: the addresses at which one side can be reached. */

interface FilteredSdp {
  sdp: string;
  kept: number;
  dropped: number;
}

/** Positions of fields in a candidate's line. */
const ADDRESS = 4;
const TYPE = 7;
const LOOPBACK = /^(127(\.\d{1,3}){3}|::1|0:0:0:0:0:0:0:1)$/;

function filterCandidates(sdp: string, isWanted: (fields: string[]) => boolean): FilteredSdp {
  const lines = sdp.split(/\r\n?|\n/);
  const wanted = lines.filter((line) => {
    if (!line.startsWith('a=candidate:')) return true;
    const fields = line.split(' ');
    return fields.length > TYPE && isWanted(fields);
  });
  const isCandidate = (line: string) => line.startsWith('a=candidate:');
  return {
    sdp: wanted.join(sdp.includes('\r\n') ? '\r\n' : '\n'),
    kept: wanted.filter(isCandidate).length,
    dropped: lines.length - wanted.length,
  };
}

/** Keeps only loopback candidates, which don't leave this computer. */
export const loopbackOnlySdp = (sdp: string): FilteredSdp =>
  filterCandidates(sdp, (fields) => LOOPBACK.test(fields[ADDRESS]!.trim().toLowerCase()));

/** Drops candidates with this computer's own addresses. */
export const noRawHostSdp = (sdp: string): FilteredSdp =>
  filterCandidates(
    sdp,
    (fields) => fields[TYPE] !== 'host' || fields[ADDRESS]!.toLowerCase().endsWith('.local'),
  );
