/** Reports each click into a frame and each focus that it gets. */
function watchFocus(_ask: unknown, binding: string): void {
  const globals = globalThis as unknown as Record<string, (message: string) => void>;
  const report = globals[binding] as (message: string) => void;
  for (const type of ['pointerdown', 'focus']) {
    addEventListener(type, () => report(type), { capture: true });
  }
}
