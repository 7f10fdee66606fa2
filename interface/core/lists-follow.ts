import { reportFailure } from './failures.ts';

/** In milliseconds. */
const patience = 3000;

/**
 * For a dialog that has saved: it goes once the lists behind it have followed. Opened again at once, their rows would
 * still hold what was there before. What is saved stays so, whether or not they can be loaded again.
 */
export const listsFollow = (lists: Promise<unknown>) =>
  Promise.race([lists.catch(reportFailure), new Promise((resolve) => setTimeout(resolve, patience))]);
