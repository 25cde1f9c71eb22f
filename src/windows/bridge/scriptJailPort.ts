/** How the port of a script jail's run gets into a page, of the Hub or of the jail itself. */
export const SCRIPT_JAIL_PROTOCOL_VERSION = 2;
/** On which the main process sends each end of the run's message channel. */
export const SCRIPT_JAIL_PORT_CHANNEL = 'vmr-script-jail:port';
/** The window message with which the page's bridge script passes the port on. */
export const SCRIPT_JAIL_PORT_MESSAGE_TYPE = 'vmr-script-jail-port';
