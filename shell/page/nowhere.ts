/** An address whose requests all fail, so that frames stay where they are. */
export const NOWHERE = 'https://nowhere.invalid/';
