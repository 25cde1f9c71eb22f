/*
 * Resolves the root element's `--background` to a hex colour and sends it to the main process when
 * it differs from the last one sent. `sync` runs at once, again when the document is parsed and
 * loaded, and on changes to the root's theme attributes. In a frame nothing is installed.
 */
import { parseCssColorToHex6 } from './cssColor.ts';
import type { PageMessages } from './messages.ts';

const VARIABLE = /^var\(\s*(--[^\s,)]+)\s*(?:,(.*))?\)$/s;
const MAX_REFERENCES = 3;

/** Tells the main process the page's background colour. The window shows it around the page and behind tabs. */
export function installHubSurfaceThemeAutoSync(messages: Pick<PageMessages, 'invoke'>): void {
  if (window !== window.top) return;
  let sent: string | undefined;
  let watched: Element | undefined;
  const observer = new MutationObserver(sync);

  function sync() {
    const root = document.documentElement;
    if (!root) return;
    if (root !== watched) {
      watched = root;
      observer.disconnect();
      observer.observe(root, { attributeFilter: ['style', 'class', 'data-theme'] });
    }
    const color = backgroundOf(root);
    if (!color || color === sent) return;
    sent = color;
    messages.invoke('wcv:set-theme-color', color).catch(() => {});
  }

  sync();
  document.addEventListener('DOMContentLoaded', sync);
  window.addEventListener('load', sync);
}

function backgroundOf(root: Element): string | undefined {
  const styles = getComputedStyle(root);
  const property = (name: string) => styles.getPropertyValue(name).trim();
  let value = property('--background');
  for (let step = 0; step < MAX_REFERENCES; step += 1) {
    const reference = VARIABLE.exec(value);
    if (!reference) break;
    const [, name = '', fallback = ''] = reference;
    // With `var(--a, #fff)` and no `--a`, the empty property gives way to `#fff`, which is no
    // reference and ends the loop.
    value = property(name) || fallback.trim();
  }
  return parseCssColorToHex6(value);
}
