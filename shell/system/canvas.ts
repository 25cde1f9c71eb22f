import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);
const { platform } = process;

/**
 * Loads the canvas library, which takes a tenth of a second, when it is first needed. It chooses its binary by
 * `process.platform`, so that must be the real one meanwhile.
 */
export function loadCanvas(): typeof import('@napi-rs/canvas') {
  const posed = process.platform;
  Object.defineProperty(process, 'platform', { value: platform });
  try {
    return require('@napi-rs/canvas');
  } finally {
    Object.defineProperty(process, 'platform', { value: posed });
  }
}
