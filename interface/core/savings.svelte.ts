type Saving = { answer: Promise<unknown>; besidePages: boolean };

/** What forms are saving or sending now. */
class Savings {
  /** Somebody wants to leave, and goes on once they are through. */
  isAwaited = $state(false);
  readonly #running = new Set<Saving>();

  async add<Answer>(answer: Promise<Answer>, besidePages: boolean) {
    const saving = { answer, besidePages };
    this.#running.add(saving);
    try {
      return await answer;
    } finally {
      this.#running.delete(saving);
    }
  }

  /** What lies beside the company's pages goes on until the company itself is left. */
  ofThose(leavesCompany: boolean) {
    return [...this.#running].filter(({ besidePages }) => leavesCompany || !besidePages);
  }

  /** Answers false once one has failed, or says itself that nothing was done; its form says why. */
  async end(leavesCompany = false) {
    for (let running; (running = this.ofThose(leavesCompany)).length > 0;) {
      this.isAwaited = true;
      const outcomes = await Promise.allSettled(running.map(({ answer }) => answer));
      // Its form takes the answer first, and may have more to send.
      await new Promise((resolve) => setTimeout(resolve));
      this.isAwaited = false;
      if (outcomes.some((outcome) => outcome.status === 'rejected' || outcome.value === false)) return false;
    }
    return true;
  }
}

export const savings = new Savings();

/**
 * For what a form saves or sends. Whoever wants to leave meanwhile is asked nothing: he gets there once it is done, and
 * stays where it fails.
 */
export const whileSaving = <Answer>(answer: Promise<Answer>, { besidePages = false } = {}) =>
  savings.add(answer, besidePages);
