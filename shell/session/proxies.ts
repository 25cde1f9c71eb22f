import type { Address, Proxy as Upstream } from '../engine/forwarder.ts';

const KINDS: Record<string, Upstream['kind']> = {
  http: 'http',
  socks: 'socks',
  socks4: 'socks',
  socks5: 'socks',
};
const LOOPBACK = /^(localhost|.*\.localhost|127\.[\d.]+|\[?::1\]?)$/;

/**
 * Returns a function that chooses the proxy for an address. It uses the first proxy of a list, as the others are only
 * for when that fails. An automatic configuration is ignored.
 */
export function proxyChooser(
  config: Electron.ProxyConfig,
): (address: Address) => Upstream | undefined {
  const { mode, proxyRules = '', proxyBypassRules = '' } = config;
  const isFixed = !mode || mode === 'fixed_servers';
  if (!isFixed || /^(\w+=)?direct:/.test(proxyRules)) return () => undefined;
  const [, kind = 'http', host = '', port] =
    /^(?:\w+=)?(?:(\w+):\/\/)?([^,;:]+|\[[^\]]+\])(?::(\d+))?/.exec(proxyRules.trim()) ?? [];
  if (!host) return () => undefined;
  const known = KINDS[kind];
  if (!known) throw new Error(`The stand-in shell knows no proxies of the kind "${kind}"`);
  const proxy = { kind: known, host, port: Number(port) || (known === 'http' ? 80 : 1080) };
  const passedBy = bypass(proxyBypassRules);
  return (address) => (passedBy(address) ? undefined : proxy);
}

/** Tests whether an address needs no proxy. Loopback addresses need none unless the list says so. */
function bypass(list: string): (address: Address) => boolean {
  const rules = list.split(/[,;]/).map((rule) => rule.trim());
  const tests = rules.filter(Boolean).flatMap((rule) => {
    if (rule === '<-loopback>') return [];
    if (rule === '<local>') return [({ host }: Address) => !host.includes('.')];
    const [, pattern = '', port] = /^(?:\w+:\/\/)?(.*?)(?::(\d+))?$/.exec(rule) ?? [];
    const source = (pattern[0] === '.' ? `*${pattern}` : pattern).split('*').map(RegExp.escape);
    const hosts = new RegExp(`^${source.join('.*')}$`, 'i');
    return [(to: Address) => hosts.test(to.host) && (!port || Number(port) === to.port)];
  });
  if (!rules.includes('<-loopback>')) tests.push(({ host }) => LOOPBACK.test(host));
  return (address) => tests.some((test) => test(address));
}
