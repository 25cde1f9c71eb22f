/** Replaces the addresses of custom schemes in frames and fetches as `schemeAddresses.ts` does. */
function redirectCustomSchemes(_ask: unknown, schemes: string[]): void {
  const pattern = new RegExp(`^(${schemes.join('|')})://([^/?#]*)(.*)$`, 's');
  const toEngineAddress = (url: string) => url.replace(pattern, 'https://$2.$1.invalid$3');

  const realFetch = window.fetch;
  window.fetch = (input, init) =>
    realFetch(
      typeof input === 'string' || input instanceof URL ? toEngineAddress(`${input}`) : input,
      init,
    );

  const redirectFrames = () => {
    for (const frame of document.querySelectorAll('iframe')) {
      const address = frame.src;
      // `src` keeps the custom address after the redirect, so without this record later changes to
      // the document would load the frame again.
      if (redirected.get(frame) === address || !pattern.test(address)) continue;
      redirected.set(frame, address);
      frame.contentWindow?.location.replace(toEngineAddress(address));
    }
  };
  const redirected = new WeakMap<HTMLIFrameElement, string>();
  new MutationObserver(redirectFrames).observe(document, {
    subtree: true,
    childList: true,
    attributeFilter: ['src'],
  });
}
