/** Public suffixes of countries that `REGISTRY_SUFFIX` doesn't match. */
const COUNTRY_SUFFIXES = [
  'id.au asn.au art.br blog.br eco.br adv.br gub.uy gouv.fr asso.fr nic.in firm.in gen.in ind.in',
  'res.in ad.jp ed.jp gr.jp lg.jp re.kr pe.kr gen.nz govt.nz school.nz k12.tr gen.tr web.tr',
  'ltd.uk me.uk nhs.uk plc.uk police.uk sch.uk law.za nom.za school.za web.za',
];

/** Domains of hosting services under which anybody can have a site. */
const HOSTING_SUFFIXES = [
  'azurewebsites.net blogspot.com cloudfront.net deno.dev elasticbeanstalk.com fly.dev github.io',
  'gitlab.io glitch.me herokuapp.com myshopify.com neocities.org netlify.app ngrok.io onrender.com',
  'pages.dev s3.amazonaws.com vercel.app workers.dev',
];

const MULTI_LABEL_PUBLIC_SUFFIXES: ReadonlySet<string> = new Set(
  [...COUNTRY_SUFFIXES, ...HOSTING_SUFFIXES].flatMap((line) => line.split(' ')),
);

const REGISTRY_SUFFIX = /^(co|com|org|net|gov|edu|ac|mil|ne|or|go|gob)\.[a-z]{2}$/;
const LABEL = /^(?!-)[a-z0-9-]{1,63}(?<!-)$/;
const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1'];

/** Whether the id, in lower case, is a public suffix. No site may claim one. */
function isPublicSuffixRpId(rpId: string): boolean {
  return !rpId.includes('.') || MULTI_LABEL_PUBLIC_SUFFIXES.has(rpId) || REGISTRY_SUFFIX.test(rpId);
}

/** Whether a page of this origin may ask for credentials of this relying party. */
export function isValidRpIdForOrigin(rpId: string, origin: string): boolean {
  const url = URL.parse(origin);
  if (!url) return false;
  const host = url.hostname;
  // A longer id can't be a suffix of the host, and could take long to match.
  if (rpId.length > host.length) return false;
  const id = rpId.toLowerCase();
  const loopback = LOOPBACK_HOSTS.includes(host);
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && loopback)) return false;
  if (loopback) return id === host;
  if (host.startsWith('[') || /^\d+(\.\d+){3}$/.test(host)) return false;
  if (isPublicSuffixRpId(id) || !id.split('.').every((label) => LABEL.test(label))) return false;
  return host === id || host.endsWith(`.${id}`);
}

/** The relying party that a page asks for, by default its own host. Throws if the page may not ask for it. */
export function relyingPartyOf(rpId: unknown, origin: string): string {
  const asked = typeof rpId === 'string' ? rpId : '';
  const id = asked || (URL.parse(origin)?.hostname ?? '');
  if (isValidRpIdForOrigin(id, origin)) return id;
  throw new Error(`[SecurityError] Invalid WebAuthn rpId "${id}" for origin "${origin}"`);
}
