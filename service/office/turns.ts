const atOnce = 4;
let running = 0;
const waiting: (() => void)[] = [];

/** LibreOffice takes a processor and some hundred megabytes each time, so only a few work at once. */
export async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  if (running === atOnce) await new Promise<void>((resolve) => waiting.push(resolve));
  else running += 1;
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  }
}
