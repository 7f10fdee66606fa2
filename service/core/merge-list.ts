/**
 * A list as somebody has changed it in the state that he knew, without what a colleague or a rule has changed since:
 * what he left alone stays as it is stored.
 */
export const mergeList = <Entry>(stored: Entry[], wanted: Entry[], known = stored) => [
  ...stored.filter((entry) => wanted.includes(entry) || !known.includes(entry)),
  ...wanted.filter((entry) => !known.includes(entry) && !stored.includes(entry))
];
