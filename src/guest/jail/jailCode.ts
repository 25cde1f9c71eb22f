/** The code that runs in a jail page. */
import { pageCall } from '../../util/pageCall.ts';
import { SCRIPT_JAIL_PORT_MESSAGE_TYPE } from '../../windows/bridge/scriptJailPort.ts';
import type { JailBootstrapConfig, JailScripts } from './jailMessages.ts';

/** Counted in the JSON text of a returned value, in UTF-16 code units. */
export const MAX_SCRIPT_JAIL_RESULT_BYTES = 1024 * 1024;
export const MAX_SCRIPT_JAIL_ERROR_MESSAGE_LENGTH = 4096;

/** The same for every run. */
export const buildScriptJailWorkerCode = (): string => pageCall('jailWorker');

/** A script for the jail page's own world. Its value is the promise of how the run has ended. */
export function buildScriptJailBootstrapCode({
  pageFacadeBundle,
  modelScript,
}: JailScripts): string {
  const config: JailBootstrapConfig = {
    pageFacadeBundle,
    modelScript,
    portMessageType: SCRIPT_JAIL_PORT_MESSAGE_TYPE,
    maxResultBytes: MAX_SCRIPT_JAIL_RESULT_BYTES,
    maxErrorLength: MAX_SCRIPT_JAIL_ERROR_MESSAGE_LENGTH,
    workerCode: buildScriptJailWorkerCode(),
  };
  return pageCall('jailBootstrap', config);
}
