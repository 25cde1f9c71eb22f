/** An address whose requests are always aborted. A navigation to it leaves the frame's document in place. */
export const NOWHERE = 'https://nowhere.invalid/';
