/** How much a list shows before it is opened. */
export const fewFirst = 5;
/** What an opened list asks for. */
export const mostShown = 200;
