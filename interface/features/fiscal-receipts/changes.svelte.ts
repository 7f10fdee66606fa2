/** Lists and open receipts load again when a receipt was added or changed here. */
class ReceiptChanges {
  count = $state(0);
  tell = () => void (this.count += 1);
}

export const receiptChanges = new ReceiptChanges();
