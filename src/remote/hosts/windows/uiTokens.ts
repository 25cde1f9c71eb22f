import log from 'electron-log/main.js';
import { cancelled } from '../../errors/remoteError.ts';
import type { HostEntry, UpLink } from '../hostEntry.ts';

/** A sign-in token in a text, up to the next space or quote. */
const UI_TOKEN = /#t=[^\s'"]+/g;

/**
 * The URL of a host's page, for one load. Its one-time token signs the page in: the host's server refuses pages that
 * other programs load from it.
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
  // This server's page needs no token.
  if (token === undefined) return session.url;
  keepUiTokensOutOfLog();
  return `${session.url}#t=${encodeURIComponent(token)}`;
}

/** Removes the token from an error's message, which may contain the URL that didn't load. */
function withoutUiToken(value: unknown): unknown {
  if (!(value instanceof Error) || !value.message.includes('#t=')) return value;
  return new Error(redactUiTokens(value.message));
}

const redactUiTokens = (text: string) => text.replace(UI_TOKEN, '#t=<redacted>');

let isKeptOut = false;

/** Removes sign-in tokens from the log, since Electron itself logs the URLs of failed loads. */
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
