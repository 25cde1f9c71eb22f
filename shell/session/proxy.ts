import { isIPv4 } from 'node:net';
import type { Address, Forwarder } from '../engine/forwarder.ts';

const RULE = /^(?<kind>socks5|http):\/\/(?<host>[^/:]+):(?<port>\d+)$/;

/** The proxy for each address. Of the ways to name it the shell knows a single fixed server. */
export function proxyRule(config: Electron.ProxyConfig): Forwarder['proxyFor'] {
  const { mode = config.proxyRules ? 'fixed_servers' : 'direct' } = config;
  const { proxyRules = '', proxyBypassRules = '' } = config;
  if (mode === 'direct') return () => undefined;
  const { kind, host = '', port } = RULE.exec(proxyRules)?.groups ?? {};
  if (mode !== 'fixed_servers' || !kind) {
    throw new Error(`The stand-in shell knows no such proxy: ${JSON.stringify(config)}`);
  }
  const proxy = { kind: kind === 'http' ? kind : 'socks', host, port: Number(port) } as const;
  // Chromium goes to this machine directly, unless it is told not to.
  const takesLoopback = proxyBypassRules.includes('<-loopback>');
  return (address) => (takesLoopback || !isLoopback(address) ? proxy : undefined);
}

const isLoopback = ({ host }: Address) =>
  /^localhost$|\.localhost$/i.test(host) || host === '::1' || (isIPv4(host) && /^127\./.test(host));
