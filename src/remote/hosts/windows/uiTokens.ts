import log from 'electron-log/main.js';
import { cancelled } from '../../errors/remoteError.ts';
import type { HostEntry, UpLink } from '../hostEntry.ts';

/** With whatever could still belong to the token. */
const UI_TOKEN = /#t=[^\s'"]+/g;

/**
 * The address of a host's page, for one load. A one-time token signs the page in, so that the server
 * trusts no one else who merely loads it.
 */
export async function uiUrl(host: HostEntry, link: UpLink): Promise<string> {
  const { connection, session } = link;
  const check = () => {
    if (host.link !== link) throw cancelled();
  };
  check();
  const token = await connection.mintUiBootstrapToken().catch((error) => {
    check();
    if (error.code === 'CANCELLED') throw error;
    return connection.mintUiBootstrapToken();
  });
  check();
  // Such a server's page brings all that it needs.
  if (token === undefined) return session.url;
  keepUiTokensOutOfLog();
  return `${session.url}#t=${encodeURIComponent(token)}`;
}

/** An error may name the whole address that didn't load. */
function withoutUiToken(value: unknown): unknown {
  if (!(value instanceof Error) || !value.message.includes('#t=')) return value;
  return new Error(redactUiTokens(value.message));
}

const redactUiTokens = (text: string) => text.replace(UI_TOKEN, '#t=<redacted>');

let isKeptOut = false;

/** The engine warns of failed loads by itself, and the console is part of the log. */
function keepUiTokensOutOfLog(): void {
  if (isKeptOut) return;
  isKeptOut = true;
  log.hooks.push((message) => ({
    ...message,
    data: message.data.map((item) =>
      typeof item === 'string' ? redactUiTokens(item) : withoutUiToken(item),
    ),
  }));
}
