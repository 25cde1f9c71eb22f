/** Constants that the application and its bootstrap script on an SSH host have in common. */

/** Timeout for a whole connect, including a slow first download. The script's own timeouts are shorter. */
export const REMOTE_CONNECT_TIMEOUT_SEC = 900;
/** Timeout for an upload of the server from this computer, by which the connect's own timeout is extended. */
export const REMOTE_UPLOAD_TIMEOUT_SEC = 900;
/** The folder of installed servers, in the user's home directory on the host. */
export const REMOTE_INSTALL_ROOT = '.quorvane-hub-server';
/** Workspace id of the server. It never differs, so that all connects of a user attach to one server on the host. */
export const REMOTE_LS_WORKSPACE_ID = 'vmr-hub-ssh';
