/** A host as the user has typed it, with the config file for ssh if it isn't the usual `~/.ssh/config`. */
export interface NamedHost {
  host: string;
  configFile?: string;
}

/** A key for maps: equal for the same host and config file. */
export const keyOfHost = ({ host, configFile }: NamedHost) => JSON.stringify([host, configFile]);

/** Removes duplicates, and keeps the first entry for each host and config file. */
export const uniqueHosts = <T extends NamedHost>(entries: readonly T[]): T[] =>
  [...Map.groupBy(entries, keyOfHost).values()].flatMap(([first]) => first ?? []);
