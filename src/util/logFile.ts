import log from 'electron-log/main.js';

/** The application's own log, which the main process writes. */
export const logFilePath = () => log.transports.file.getFile().path;
