import { WEB_FONT_URL } from '../../util/services.ts';

const FONTS = new URL(WEB_FONT_URL).origin;
const POLICY = [
  "default-src 'none'",
  'img-src data:',
  "script-src 'unsafe-inline'",
  `style-src 'unsafe-inline' ${FONTS}`,
  `font-src ${FONTS}`,
].join('; ');

/** Background of the page, and of its window until the page has loaded. */
export const WIZARD_BACKGROUND = { dark: '#0D0D0D', light: '#FAFAFA' };

const STYLE = `
:root {
  color-scheme: light dark;
  --background: light-dark(${WIZARD_BACKGROUND.light}, ${WIZARD_BACKGROUND.dark});
  --text: light-dark(#1f2024, #f5f5f6);
  --soft: light-dark(#5c5f68, #a3a5ad);
  --line: light-dark(#d9dae0, #33343a);
  --card: light-dark(#ffffff, #17181b);
  --accent: light-dark(#3157d5, #8aa5ff);
  --on-accent: light-dark(#ffffff, #0d1226);
}
* { box-sizing: border-box; }
[hidden] { display: none !important; }
body {
  margin: 0;
  height: 100vh;
  display: grid;
  place-items: center;
  overflow: hidden;
  background: var(--background);
  color: var(--text);
  font: 15px/1.6 Inter, system-ui, -apple-system, "Segoe UI", sans-serif;
  -webkit-font-smoothing: antialiased;
  user-select: none;
  cursor: default;
}
header {
  position: fixed;
  inset: 0 0 auto;
  height: 38px;
  -webkit-app-region: drag;
}
section {
  width: 440px;
  display: flex;
  flex-direction: column;
  align-items: center;
  text-align: center;
  animation: appear 0.5s ease-out both;
}
@keyframes appear {
  from { opacity: 0; transform: translateY(6px); }
}
.dots { display: flex; gap: 8px; margin-bottom: 20px; }
.dots i {
  width: 8px;
  height: 8px;
  border-radius: 50%;
  background: var(--accent);
  animation: pulse 1.2s ease-in-out infinite;
}
.dots i:nth-child(2) { animation-delay: 0.15s; }
.dots i:nth-child(3) { animation-delay: 0.3s; }
@keyframes pulse {
  0%, 70%, 100% { opacity: 0.25; transform: scale(0.85); }
  35% { opacity: 1; transform: none; }
}
#step-setup { color: var(--soft); }
img { filter: drop-shadow(0 2px 14px light-dark(#0000002e, #ffffff24)); }
h1 { margin: 28px 0 12px; font-size: 28px; font-weight: 600; line-height: 1.2; letter-spacing: -0.02em; }
p { margin: 0 0 28px; color: var(--soft); text-wrap: balance; }
b { color: var(--text); font-weight: 600; }
label {
  display: flex;
  align-items: center;
  gap: 12px;
  width: 100%;
  padding: 14px 16px;
  border: 1px solid var(--line);
  border-radius: 12px;
  background: var(--card);
  font-weight: 500;
}
input { width: 18px; height: 18px; margin: 0; accent-color: var(--accent); }
button {
  width: 100%;
  margin-top: 16px;
  padding: 13px;
  border: 0;
  border-radius: 12px;
  background: var(--accent);
  color: var(--on-accent);
  font: inherit;
  font-weight: 600;
}
button:hover { filter: brightness(1.08); }
button:active { filter: brightness(0.94); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 3px; }
@media (prefers-reduced-motion: reduce) { section { animation: none; } }
`;

/** The wizard's page for a `data:` URL. It can load nothing but a web font. */
export function getWizardHtml(iconBase64: string, script: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>Welcome to Quorvane</title>
<style>${STYLE}</style>
</head>
<body>
<header></header>
<section id="step-setup">
  <div class="dots"><i></i><i></i><i></i></div>
  Setting up…
</section>
<section id="step-ask" hidden>
  <img src="data:image/png;base64,${iconBase64}" width="80" height="80" alt="Quorvane Icon">
  <h1>Welcome to Quorvane!</h1>
  <p>Quorvane puts agents first with new capabilities. If you'd still like a code editor, you can download it as a separate app named <b>Velmora IDE</b>.</p>
  <label><input id="download" type="checkbox" checked> Download the Velmora IDE</label>
  <button id="explore">Explore Quorvane</button>
</section>
<script>${script}</script>
</body>
</html>`;
}
