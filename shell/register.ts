import { readFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { fileURLToPath } from 'node:url';

const electron = new URL('./electron.ts', import.meta.url).href;

/** Whoever asks for `electron`, the application or a package, gets the stand-in. */
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron' ? { url: electron, shortCircuit: true } : next(specifier, context),
  // As the build for Electron does it: a shell script is imported as its text.
  load: (url, context, next) =>
    url.endsWith('.sh')
      ? { format: 'module', source: asModule(url), shortCircuit: true }
      : next(url, context),
});

function asModule(url: string): string {
  return `export default ${JSON.stringify(readFileSync(fileURLToPath(url), 'utf8'))}`;
}
