/** Builds the code that runs in a jail page. */
import { pageCall } from '../../util/pageCall.ts';
import { SCRIPT_JAIL_PORT_MESSAGE_TYPE } from '../../windows/bridge/scriptJailPort.ts';
import type { JailBootstrapConfig, JailScripts } from './jailMessages.ts';

/** Maximum length of a returned value's JSON text, in UTF-16 code units. */
export const MAX_SCRIPT_JAIL_RESULT_BYTES = 1024 * 1024;
export const MAX_SCRIPT_JAIL_ERROR_MESSAGE_LENGTH = 4096;

/** The code of the worker, which is the same for every run. */
export const buildScriptJailWorkerCode = (): string => pageCall('jailWorker');

/** The code for the jail page's own world. Its value is a promise of the run's outcome. */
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
