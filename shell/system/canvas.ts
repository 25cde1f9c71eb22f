import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);
const { platform } = process;

/**
 * Few runs need pictures, and the library takes a tenth of a second to load. It chooses its binary by
 * the platform, which must be the real one meanwhile.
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
