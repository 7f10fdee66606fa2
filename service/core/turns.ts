import { setImmediate as nextTurn } from 'node:timers/promises';
import { inLineOf, Places, type Line } from './places.ts';

const turns = new Places(1);
/** Work begins piece by piece, and callers take turns: however many somebody sends at once, all others get in between. */
export const myTurn = (line: Line) => inLineOf(line, () => turns.take(() => nextTurn()));

const sliceMilliseconds = 5;
let since = 0;
function isShortWhile() {
  if (since === 0) {
    since = performance.now();
    setImmediate(() => (since = 0));
  }
  return performance.now() - since < sliceMilliseconds;
}

let waitingOnes = 0;
/** Calls that come together begin together, as long as that takes no time. None overtakes those that wait. */
export async function myShortTurn(line: Line) {
  if (waitingOnes === 0 && isShortWhile()) return;
  waitingOnes += 1;
  await myTurn(line);
  waitingOnes -= 1;
}
