// How the message port of a script's run gets into the Hub page and into the jail's page.

/** Version of the messages between the Hub page and a jail, for the Hub page to check. */
export const SCRIPT_JAIL_PROTOCOL_VERSION = 2;
/** IPC channel on which the main process sends each of the two pages its end of the run's message channel. */
export const SCRIPT_JAIL_PORT_CHANNEL = 'vmr-script-jail:port';
/** Type of the window message with which a preload script hands the port to its page. */
export const SCRIPT_JAIL_PORT_MESSAGE_TYPE = 'vmr-script-jail-port';
