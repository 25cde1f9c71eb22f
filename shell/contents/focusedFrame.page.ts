/** Reports when a frame is clicked or gets the focus. */
function watchFocus(_ask: unknown, binding: string): void {
  const globals = globalThis as unknown as Record<string, (message: string) => void>;
  const report = globals[binding] as (message: string) => void;
  for (const type of ['pointerdown', 'focus']) {
    addEventListener(type, () => report(type), { capture: true });
  }
}
