/** The name that users see. Folders and the scheme of deep links are named after `app.getName()` instead. */
export const PRODUCT_DISPLAY_NAME = 'Quorvane';

/** The id by which Windows knows the application. The installer gives the same one to the shortcut. */
export const APP_USER_MODEL_ID = 'example.quorvane.hub';

/** The origin of the local language server's web interface, without its port. */
export const WINDOW_ORIGIN = 'https://127.0.0.1';

/** Request header with the token that proves a call to the language server to be the application's own. */
export const CSRF_HEADER = 'x-parlune-csrf-token';

/** Port number with which the system chooses a free port for the language server. */
export const DYNAMIC_PORT = 0;

// Experiment flags. The language server's names for them are also their keys in the main store.

/** Flag that gives new windows three layers of views (see `windows/viewStack.ts`). */
export const WCV_THREE_LAYER_STACK_FLAG = 'enable-wcv-three-layer-stack';
/** Flag that lets remote viewers watch the agents' tabs. */
export const RC_BROWSER_STREAM_FLAG = 'enable-remote-control-hub-browser-stream';
/** Flag that lets agents use the Mac. */
export const CUA_MACOS_FLAG = 'enable-vmr-hub-cua-macos';
export type ExperimentFlag =
  typeof WCV_THREE_LAYER_STACK_FLAG | typeof RC_BROWSER_STREAM_FLAG | typeof CUA_MACOS_FLAG;

/** Main-store key of the developer's own flag values, which win over the stored flags. */
export const CUSTOM_FLAG_OVERRIDES_STORAGE_KEY = 'tarrow.developer.customFlagOverrides';
