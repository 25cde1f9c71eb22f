/*
 * Builds the HTML of the sheet that shows the QR code, as one string with its style, icon and
 * script inline. The window that loads it measures `#card` to set its own height and later writes
 * to `#status`, so these two ids tie the page to its opener. Cancel and Escape just close the
 * window, which the opener notices.
 */
import { escapeHtml } from '../../util/html.ts';

/**
 * Used for the body, the window and its centring alike, so that the card fills the window's width.
 */
export const MODAL_DIALOG_WIDTH = 448;

/**
 * The body has no fixed height, since the card's natural height decides the window's. The code
 * keeps a white ground in dark mode too, so that dark modules on it stay readable to a camera.
 */
const STYLE = `
:root { color-scheme: light dark; --soft: light-dark(#5D6069, #A3A6AF); }
* { box-sizing: border-box; margin: 0; }
body {
  width: ${MODAL_DIALOG_WIDTH}px;
  overflow: hidden;
  background: transparent;
  font: 13px/18px system-ui, sans-serif;
  user-select: none;
  cursor: default;
}
#card {
  display: flex;
  flex-direction: column;
  gap: 16px;
  padding: 20px;
  border: 1px solid light-dark(#D5D7DC, #43464F);
  border-radius: 12px;
  background: light-dark(#FFFFFF, #1D1E23);
  color: light-dark(#1F2025, #ECEDF0);
}
h1 { font-size: 17px; line-height: 24px; font-weight: 600; }
#how { display: flex; gap: 12px; }
#how svg { flex: none; color: var(--soft); }
#how b { display: block; font-weight: 600; }
#status { color: var(--soft); overflow-wrap: anywhere; }
#code {
  display: grid;
  place-items: center;
  align-self: center;
  width: 280px;
  height: 280px;
  border-radius: 12px;
  background: #FFFFFF;
}
button {
  align-self: flex-end;
  padding: 7px 16px;
  border: 1px solid light-dark(#C4C7CE, #5D6069);
  border-radius: 8px;
  background: transparent;
  color: inherit;
  font: inherit;
  font-weight: 500;
}
button:hover { background: light-dark(#F1F2F4, #2A2C33); }
`;

const CAMERA = `<svg width="20" height="20" viewBox="0 0 20 20" fill="none" stroke="currentColor" stroke-width="1.5" stroke-linejoin="round" aria-hidden="true">
<path d="M2.5 6.5h3.2L7 4.2h6l1.3 2.3h3.2v9.3h-15z"/><circle cx="10" cy="10.9" r="2.8"/></svg>`;

/** Builds the page of the sheet. It can't send anything to the application but close its window. */
export function buildCableQrModalHtml(rpId: string, qrSvg: string): string {
  // The id comes from a web page and is escaped, but `qrSvg` goes in as markup, so it must not
  // contain text from a page. The policy allows inline style and script but no loading from
  // anywhere.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>Passkeys</title>
<style>${STYLE}</style>
<div id="card">
<h1>Passkeys</h1>
<div id="how">${CAMERA}<div><b>Use your phone or tablet</b>
<p id="status" role="status">Scan this QR code with the camera on the device that has your passkey for ${escapeHtml(rpId)}</p></div></div>
<div id="code">${qrSvg}</div>
<button type="button" onclick="window.close()">Cancel</button>
</div>
<script>addEventListener('keydown', ({ key }) => key === 'Escape' && close())</script>
</html>`;
}
