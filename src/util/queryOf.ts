/**
 * The parameters of an address that a page or host may have written. Node's own `searchParams` takes a time
 * that grows with the square of the number of names without a value, so each name gets an empty one here.
 */
export function queryOf({ search }: URL): URLSearchParams {
  const parts = search.slice(1).split('&');
  const complete = parts.map((part) => (part && !part.includes('=') ? `${part}=` : part));
  // The first "&" keeps a "?" at the beginning of a name.
  return new URLSearchParams(`&${complete.join('&')}`);
}
