/** A host as the user named it, and the configuration for ssh if it isn't the user's usual one. */
export interface NamedHost {
  host: string;
  configFile?: string;
}

export const identityOf = ({ host, configFile }: NamedHost) => JSON.stringify([host, configFile]);

/** The first entry for each host and file. */
export const distinct = <T extends NamedHost>(entries: readonly T[]): T[] =>
  [...Map.groupBy(entries, identityOf).values()].flatMap(([first]) => first ?? []);
