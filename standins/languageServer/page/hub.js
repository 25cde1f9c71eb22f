/**
 * Signs the Hub page in and shows the result: a one-time token from the address, or the token
 * stored before a reload, becomes the one sent to `/status`, whose answer sets the status text and
 * `data-state`.
 */
const CSRF_TOKEN_KEY = 'csrfToken';
const status = document.getElementById('status');

/** Trades the one-time token of the address for this page's own, which then outlives a reload. */
async function signIn() {
  const fragment = new URLSearchParams(location.hash.slice(1));
  const bootstrapToken = fragment.get('t');
  if (!bootstrapToken) return sessionStorage.getItem(CSRF_TOKEN_KEY);
  fragment.delete('t');
  const rest = fragment.size ? `#${fragment}` : '';
  // Done before the trade, so a reload doesn't send the spent token again. `#t=abc&x=1` becomes
  // `#x=1`.
  history.replaceState(null, '', location.pathname + location.search + rest);
  const response = await fetch('/auth/trade', {
    method: 'POST',
    body: JSON.stringify({ bootstrapToken }),
  });
  if (!response.ok) return null;
  const { csrfToken } = await response.json();
  sessionStorage.setItem(CSRF_TOKEN_KEY, csrfToken);
  return csrfToken;
}

async function showStatus() {
  const csrfToken = await signIn();
  const response =
    csrfToken &&
    (await fetch('/status', { method: 'POST', headers: { 'x-parlune-csrf-token': csrfToken } }));
  status.dataset.state = response?.ok ? 'in' : 'out';
  if (!response?.ok) {
    status.textContent = 'Not signed in';
    return;
  }
  const { version } = await response.json();
  status.textContent = `Signed in · ${version} on port ${location.port}`;
}

await showStatus();
