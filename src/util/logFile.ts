import log from 'electron-log/main.js';

/** The log file that the main process writes. */
export const logFilePath = () => log.transports.file.getFile().path;
