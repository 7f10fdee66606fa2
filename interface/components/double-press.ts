/** In milliseconds. Whoever has read what his first click has brought is slower. */
const longest = 300;

let last = 0;
let pause = Infinity;
globalThis.document?.addEventListener(
  'click',
  ({ timeStamp }) => ([pause, last] = [timeStamp - last, timeStamp]),
  { capture: true }
);

/** The second half of a double click would meet what the first has brought: the next step, the next row, or a warning. */
export const isDoublePress = ({ detail }: MouseEvent) => detail > 1 && pause < longest;
