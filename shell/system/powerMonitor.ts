import { Offered } from '../offered.ts';

/** Tests let the computer wake up. */
class PowerMonitor extends Offered {}

export const powerMonitor = new PowerMonitor();
