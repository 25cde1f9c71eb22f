import { offer } from '../offered.ts';

/** None is offered yet. */
export const nativeImage = offer('nativeImage', {});
