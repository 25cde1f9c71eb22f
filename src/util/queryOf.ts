/**
 * The query parameters of an untrusted URL. Node's own `searchParams` takes quadratic time for names without a value,
 * so each name gets an empty one here.
 */
export function queryOf({ search }: URL): URLSearchParams {
  const parts = search.slice(1).split('&');
  const complete = parts.map((part) => (part && !part.includes('=') ? `${part}=` : part));
  // Without the first "&", `URLSearchParams` would drop a leading "?" of the first name.
  return new URLSearchParams(`&${complete.join('&')}`);
}
