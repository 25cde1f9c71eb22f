/** What only the desktop shell knows about the running application. */
export interface ApplicationFacts {
  version: string;
  /** False also for a development run through a copy of the stock runtime. */
  isPackaged: boolean;
  /** Holds the files that were packaged beside the code. */
  resourcesDir: string;
  /** Holds `bin` and `node_modules` in a run from the sources. */
  projectDir: string;
  userDataDir: string;
  /** Name of the language server's own data folder. */
  appDataDirName: string;
  lsLogPath: string;
  /** Where the engine publishes its debugging port, when it was started with one. */
  activePortFile?: string;
}
