/** Tells by its name where a host lies. */
export const isLinkLocalHost = (_host: string): boolean => false;
export const isCloudMetadataIp = (_host: string): boolean => false;
export const isLoopbackHost = (_host: string): boolean => false;
export const isPrivateNetworkHost = (_host: string): boolean => false;
export const isLoopbackOrigin = (_originOrUrl: string | undefined): boolean => false;
export const normalizeHostname = (host: string): string => host;
