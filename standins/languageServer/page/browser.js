// A small browser pane: this page draws the controls, and the application shows the tab's page in the hole.
const native = window.electronNative;
/** Key of the open tabs in the session storage, from which they come back after a reload. */
const TABS_KEY = 'tabs';
const tabs = new Map();
const pane = document.getElementById('browser');
const strip = pane.querySelector('.tabs');
const hole = pane.querySelector('.hole');
const address = pane.querySelector('[name=address]');
const search = pane.querySelector('[name=search]');
const found = pane.querySelector('output');
const buttons = Object.fromEntries(
  [...pane.querySelectorAll('[data-do]')].map((button) => [button.dataset.do, button]),
);
let current;
let lastSearch = '';

function slot() {
  const { x, y, width, height } = hole.getBoundingClientRect();
  return { x, y, width, height };
}

function open(initialUrl) {
  const tabKey = `builtin-browser:demo:${crypto.randomUUID()}`;
  acquire(tabKey, initialUrl);
  return show(tabKey);
}

/** Opens a tab. Resolves when its page has loaded. */
async function acquire(tabKey, initialUrl = '') {
  tabs.set(tabKey, { tabKey, url: initialUrl, title: '' });
  const partition = 'persist:hub-browser-anonymous';
  learn(await native.wcvBrowser.acquire({ tabKey, partition, initialUrl }));
}

function learn(state) {
  if (!tabs.has(state.tabKey)) return;
  tabs.set(state.tabKey, state);
  draw();
}

async function show(tabKey) {
  current = tabKey;
  found.value = '';
  address.blur();
  draw();
  if (!tabKey || (await native.wcvBrowser.show(tabKey, slot())) || tabKey !== current) return;
  // The tab's page has closed itself.
  acquire(tabKey, tabs.get(tabKey)?.url);
  await native.wcvBrowser.show(tabKey, slot());
}

async function close(tabKey) {
  tabs.delete(tabKey);
  await native.wcvBrowser.dispose(tabKey);
  if (tabKey === current) await show([...tabs.keys()].at(-1));
  if (tabs.size === 0) document.body.classList.remove('browsing');
}

function draw() {
  const tab = tabs.get(current);
  sessionStorage.setItem(TABS_KEY, JSON.stringify([...tabs.keys()]));
  strip.replaceChildren(
    ...[...tabs.values()].map(({ tabKey, title, url }) => {
      const item = document.createElement('button');
      item.type = 'button';
      item.textContent = url ? title || url : 'New tab';
      item.title = url;
      item.ariaSelected = String(tabKey === current);
      item.onclick = () => show(tabKey);
      item.onauxclick = () => close(tabKey);
      return item;
    }),
  );
  buttons.back.disabled = !tab?.canGoBack;
  buttons.forward.disabled = !tab?.canGoForward;
  buttons.reload.textContent = tab?.isLoading ? '✕' : '⟳';
  if (!address.matches(':focus')) address.value = tab?.url ?? '';
}

/** Makes a URL of the typed address. "localhost:3000" has a port, not a scheme. */
function withScheme(text) {
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(text)) return text;
  return /^(localhost|127\.|\[::1\])/i.test(text) ? `http://${text}` : `https://${text}`;
}

const control = (action) => native.wcvBrowser.control(current, action);
const actions = {
  back: () => control('back'),
  forward: () => control('forward'),
  reload: () => control(tabs.get(current)?.isLoading ? 'stop' : 'reload'),
  open: () => open(),
  close: () => close(current),
};
for (const [name, act] of Object.entries(actions)) buttons[name].onclick = act;

address.form.onsubmit = (event) => {
  event.preventDefault();
  address.blur();
  native.wcvBrowser.navigate(current, withScheme(address.value.trim()));
};

search.form.onsubmit = (event) => {
  event.preventDefault();
  const wanted = `${current} ${search.value}`;
  // Despite its name, `findNext` is true only for the first request of a search.
  const options = { forward: true, findNext: lastSearch !== wanted, matchCase: false };
  lastSearch = wanted;
  if (search.value) native.wcvBrowser.find(current, search.value, options, performance.now());
  else native.wcvBrowser.stopFind(current, 'clearSelection');
};

native?.wcvBrowser?.onGuestEvent(({ type, result, ...state }) => {
  if (type === 'found-in-page') found.value = `${result.activeMatchOrdinal}/${result.matches}`;
  else learn(state);
});
native?.onWebviewOpenNewTab?.((url) => {
  // A test may have replaced the pane to show tabs itself.
  if (pane.isConnected) open(url);
});
new ResizeObserver(() => {
  if (current) native.wcvBrowser.setBounds(current, slot());
}).observe(hole);

for (const tabKey of JSON.parse(sessionStorage.getItem(TABS_KEY) ?? '[]')) {
  current = tabKey;
  acquire(tabKey);
}

document.getElementById('browse').onclick = () => {
  const isOpen = document.body.classList.toggle('browsing');
  if (!isOpen) native.wcvBrowser.hide(current);
  else if (current) show(current);
  else open();
};
