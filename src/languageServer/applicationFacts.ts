/** Versions and paths of the running application, as the language server needs them. */
export interface ApplicationFacts {
  version: string;
  /** False also for a development run through a renamed copy of Electron's executable. */
  isPackaged: boolean;
  /** Folder of the files that were packaged beside the code. */
  resourcesDir: string;
  /** In a run from the sources, the folder with `bin` and `node_modules`. */
  projectDir: string;
  userDataDir: string;
  /** Name of the language server's own data folder. */
  appDataDirName: string;
  lsLogPath: string;
  /** The file in which Chromium publishes its remote-debugging port, if it has one. */
  activePortFile?: string;
}
