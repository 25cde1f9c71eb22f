import { registerHooks } from 'node:module';

const electron = new URL('./electron.ts', import.meta.url).href;

/** Whoever asks for `electron`, the application or a package, gets the stand-in. */
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron' ? { url: electron, shortCircuit: true } : next(specifier, context),
});
