/** The name people see. The application's own name (`app.getName()`) names its folders and scheme. */
export const PRODUCT_DISPLAY_NAME = 'Quorvane';

/** Under this id Windows knows the application: the installer gives it to the shortcut too. */
export const APP_USER_MODEL_ID = 'example.quorvane.hub';

/** The origin of the local language server's web interface, without its port. */
export const WINDOW_ORIGIN = 'https://127.0.0.1';

/** Carries the token by which the language server knows the application's own calls. */
export const CSRF_HEADER = 'x-parlune-csrf-token';

/** Asks the system to choose the language server's port. */
export const DYNAMIC_PORT = 0;

/** Experiment flags: the language server's names for them are also their keys in the main store. */
export const WCV_THREE_LAYER_STACK_FLAG = 'enable-wcv-three-layer-stack';
export const RC_BROWSER_STREAM_FLAG = 'enable-remote-control-hub-browser-stream';
export const CUA_MACOS_FLAG = 'enable-vmr-hub-cua-macos';

/** Main-store key of the developer's own flag values, which win over the stored flags. */
export const CUSTOM_FLAG_OVERRIDES_STORAGE_KEY = 'tarrow.developer.customFlagOverrides';
