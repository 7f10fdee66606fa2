/** One measured promise of the system. */
export type Figure = { name: string; value: string; limit: string; ok: boolean };

/** Other programs disturb some of the runs, but not the one in the middle. */
export const middleOf = (times: number[]) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? Infinity;

/** How many milliseconds a piece of work takes. */
export async function middleTime(work: () => unknown, rounds: number) {
  const times: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return middleOf(times);
}

/** The longest of the reads that were made meanwhile, but for one in a hundred, which other programs have held up. */
export async function longestDuring(work: Promise<unknown>, read: () => Promise<unknown>) {
  let isDone = false;
  const end = work.finally(() => {
    isDone = true;
  });
  const times: number[] = [];
  while (!isDone) {
    const start = performance.now();
    await read();
    times.push(performance.now() - start);
  }
  await end;
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.99)] ?? Infinity;
}
