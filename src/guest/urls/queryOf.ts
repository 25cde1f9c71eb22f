/**
 * The parameters of an address. Pages choose those, and Node takes a time that grows with the square of their
 * number to read names without a value, so each name gets one.
 */
export function queryOf({ search }: URL): URLSearchParams {
  const parts = search.slice(1).split('&');
  const complete = parts.map((part) => (part && !part.includes('=') ? `${part}=` : part));
  // The first "&" keeps a "?" at the beginning of a name.
  return new URLSearchParams(`&${complete.join('&')}`);
}
