/** Entries for `WSLENV`. With `/u` a variable is passed only from Windows into the distribution. */
const WSL_AUTH_ENV_FORWARD = [
  'VELMORA_SERVER_CSRF_TOKEN/u',
  'VMR_REQUIRE_AUTHENTICATED_UI_BOOTSTRAP/u',
];

/** Has WSL pass the server's two authentication variables into the distribution. */
export function appendWslAuthEnvForwarding(env: NodeJS.ProcessEnv): void {
  const key = Object.keys(env).find((name) => name.toUpperCase() === 'WSLENV') ?? 'WSLENV';
  const current = (env[key] ?? '').trim().replace(/:+$/, '');
  const present = current.split(':');
  const missing = WSL_AUTH_ENV_FORWARD.filter((entry) => !present.includes(entry));
  if (missing.length) env[key] = [...(current ? [current] : []), ...missing].join(':');
}
