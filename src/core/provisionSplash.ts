/*
 * Shows a small frameless window while WSL is being set up. Its page is a single HTML string with
 * the name of the distribution and a status line, loaded from an address made of that string. The
 * returned handle changes the status line through a script run in the page, which waits for the
 * load, and closes the window.
 */
import { BrowserWindow, nativeTheme } from 'electron';
import { escapeHtml, pageAddress } from '../util/html.ts';
import { PRODUCT_DISPLAY_NAME } from '../util/product.ts';
import { THEME_COLORS } from '../windows/theme.ts';

const { LIGHT, DARK } = THEME_COLORS;

const STYLE = `
:root { color-scheme: light dark; --soft: light-dark(#6B6E76, #9A9A9A); }
body {
  margin: 0;
  height: 100vh;
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: 10px;
  background: light-dark(${LIGHT.background}, ${DARK.background});
  color: light-dark(${LIGHT.foreground}, ${DARK.foreground});
  font: 500 13px system-ui, sans-serif;
  user-select: none;
  cursor: default;
  -webkit-app-region: drag;
}
i {
  box-sizing: border-box;
  width: 22px;
  height: 22px;
  border: 2px solid var(--soft);
  border-top-color: currentColor;
  border-radius: 50%;
  animation: turn 1s linear infinite;
}
@keyframes turn { to { transform: rotate(1turn); } }
p {
  margin: 0;
  max-width: 340px;
  overflow: hidden;
  text-overflow: ellipsis;
  white-space: nowrap;
}
#status { color: var(--soft); font-size: 12px; }
`;

/**
 * The no-break space gives the status line its height from the start, so that the centred content
 * doesn't move when the first text comes.
 */
const page = (distro: string) => `<!doctype html>
<meta charset="utf-8">
<title>${PRODUCT_DISPLAY_NAME}</title>
<style>${STYLE}</style>
<i></i>
<p>Setting up WSL: ${escapeHtml(distro)}</p>
<p id="status">&nbsp;</p>`;

export interface ProvisionSplash {
  setStatus(text: string): void;
  close(): void;
}

/** Opens a small window that shows how far the server's installation in WSL is, which can take minutes. */
export function createProvisionSplash(distro: string): ProvisionSplash {
  const window = new BrowserWindow({
    width: 380,
    height: 150,
    frame: false,
    resizable: false,
    minimizable: false,
    maximizable: false,
    alwaysOnTop: true,
    show: false,
    backgroundColor: (nativeTheme.shouldUseDarkColors ? DARK : LIGHT).background,
    webPreferences: { sandbox: true },
  });
  window.once('ready-to-show', () => window.show());
  const loaded = window.loadURL(pageAddress(page(distro)));
  const show = async (text: string) => {
    // A status may be set before the page has loaded, when the script would find no `#status`.
    // After a failed load each call rejects here, and `setStatus` drops the error.
    await loaded;
    // `JSON.stringify` turns the text into a script literal, so that its quotes and line breaks
    // can't end the string early.
    const code = `document.getElementById('status').textContent = ${JSON.stringify(text)}`;
    await window.webContents.executeJavaScript(code);
  };
  return {
    // The installation goes on even if the window has been closed.
    setStatus: (text) => void show(text).catch(() => {}),
    close: () => !window.isDestroyed() && window.close(),
  };
}
