/** Preloaded into an application under test. Redirects its connections to any tunnel server to `TunnelServer`. */
import https, { type RequestOptions } from 'node:https';
import { syncBuiltinESMExports } from 'node:module';
import { TUNNEL_ENV } from './tunnelServer.ts';

const { port, ca } = JSON.parse(process.env[TUNNEL_ENV] ?? '{}');
const { request } = https;
const lead = (options: RequestOptions, ...rest: never[]) =>
  options.host?.startsWith('cable.')
    ? request({ ...options, host: '127.0.0.1', port, ca, servername: options.host }, ...rest)
    : request(options, ...rest);
https.request = lead as typeof request;
syncBuiltinESMExports();
