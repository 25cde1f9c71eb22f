/** Leads frames and fetches of custom schemes to the addresses that stand for them here. */
function leadToSchemes(_ask: unknown, schemes: string[]): void {
  const pattern = new RegExp(`^(${schemes.join('|')})://([^/?#]*)(.*)$`, 's');
  const lead = (url: string) => url.replace(pattern, 'https://$2.$1.invalid$3');

  const realFetch = window.fetch;
  window.fetch = (input, init) =>
    realFetch(typeof input === 'string' || input instanceof URL ? lead(`${input}`) : input, init);

  const leadFrames = () => {
    for (const frame of document.querySelectorAll('iframe')) {
      const address = frame.src;
      if (led.get(frame) === address || !pattern.test(address)) continue;
      led.set(frame, address);
      frame.contentWindow?.location.replace(lead(address));
    }
  };
  const led = new WeakMap<HTMLIFrameElement, string>();
  new MutationObserver(leadFrames).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['src'],
  });
}
