/** Lists and open receipts load again when a receipt was added or changed here. */
class ReceiptChanges {
  count = $state(0);
  #last: Promise<unknown> = Promise.resolve();

  tell = () => void (this.count += 1);

  /** One after the other: of two that are on their way at once, the earlier could arrive last, and stay. */
  send<Answer>(call: () => Promise<Answer>) {
    const answer = this.#last.then(call);
    this.#last = answer.catch(() => {});
    return answer;
  }
}

export const receiptChanges = new ReceiptChanges();
