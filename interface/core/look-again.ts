/**
 * Follows what the service is still working on, until the function that it answers is called. The pause begins with
 * each answer, so that one which comes late is shown, too. A look that fails is made up for by the next.
 */
export function lookAgain(look: (signal: AbortSignal) => Promise<unknown>, pause: number) {
  const life = new AbortController();
  let timer: ReturnType<typeof setTimeout>;
  const wait = () => {
    timer = setTimeout(async () => {
      await look(life.signal).catch(() => {});
      if (!life.signal.aborted) wait();
    }, pause);
  };
  wait();
  return () => {
    clearTimeout(timer);
    life.abort();
  };
}
