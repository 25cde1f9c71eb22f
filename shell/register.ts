import { readFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { fileURLToPath } from 'node:url';

const electron = new URL('./electron.ts', import.meta.url).href;
const originalFs = new URL('./system/originalFs.ts', import.meta.url).href;

/** Gives the application and its packages the stand-in shell when they import `electron`. */
registerHooks({
  resolve(specifier, context, next) {
    if (specifier === 'electron') return { url: electron, shortCircuit: true };
    if (specifier === 'original-fs') return { url: originalFs, shortCircuit: true };
    // Relative imports name the whole file, so there is nothing to search for.
    if (/^\..*\.[jt]s$/.test(specifier) && context.conditions.includes('import')) {
      const format = specifier.endsWith('.ts') ? 'module-typescript' : undefined;
      return { url: new URL(specifier, context.parentURL).href, format, shortCircuit: true };
    }
    return next(specifier, context);
  },
  load(url, context, next) {
    // Shell scripts are imported as text, as in the bundle for Electron.
    if (url.endsWith('.sh')) {
      return asModule(`export default ${JSON.stringify(readFileSync(fileURLToPath(url), 'utf8'))}`);
    }
    if (url === 'node:http' && context.conditions.includes('import')) return asModule(lightHttp());
    return next(url, context);
  },
});

const asModule = (source: string) => ({ format: 'module', source, shortCircuit: true }) as const;

/**
 * `node:http` without three of its members, which load the whole of `fetch`. An import reads all members, and that
 * takes a tenth of the application's start.
 */
function lightHttp(): string {
  const { WebSocket, CloseEvent, MessageEvent, ...light } = Object.getOwnPropertyDescriptors(
    process.getBuiltinModule('node:http'),
  );
  return `const http = process.getBuiltinModule('node:http');
    export default http;
    export const { ${Object.keys(light)} } = http;`;
}
