import { createServer } from 'node:http';
import { SIGN_IN_CLIENTS } from '../../src/remote/signIn/signInClients.ts';

/** The address of the page on which the server's user signs in. */
export function signInUrl(port: number, state: string, [client] = SIGN_IN_CLIENTS): string {
  const { origin = '', paths = [], clientId = '', scopes = [], prompt = '' } = client ?? {};
  const params = new URLSearchParams({
    access_type: 'offline',
    client_id: clientId,
    code_challenge: 'a-challenge',
    code_challenge_method: 'S256',
    prompt,
    redirect_uri: `http://localhost:${port}/auth/callback`,
    response_type: 'code',
    scope: scopes.join(' '),
    state,
  });
  return `${origin}${paths[0]}?${params}`;
}

/** Prints the address that the application should open, and waits for the sign-in's callback. */
export function signIn(port: number, state: string, onCallback: (url: string) => void): void {
  const server = createServer((request, response) => {
    onCallback(request.url ?? '');
    response.writeHead(302, { location: 'https://elsewhere.example/', connection: 'close' }).end();
    server.close();
  });
  server.listen(port, '127.0.0.1', () => {
    console.log(`VELMORA_OPEN_URL: ${signInUrl(port, state)}`);
  });
}
