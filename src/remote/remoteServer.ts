/** What the application and the script that it runs on an SSH host must agree on. */

/** The whole connect, with room for a slow first download. The script's own waits end before it. */
export const REMOTE_CONNECT_TIMEOUT_SEC = 900;
/** One upload of the server from this computer; the connect may then take this much longer. */
export const REMOTE_UPLOAD_TIMEOUT_SEC = 900;
/** Below the user's home directory on the host. */
export const REMOTE_INSTALL_ROOT = '.quorvane-hub-server';
/** Always the same, so that a host has one server for each user, which every connect finds again. */
export const REMOTE_LS_WORKSPACE_ID = 'vmr-hub-ssh';
