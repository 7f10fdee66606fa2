/** Counts and lists load again when somebody has acted here. */
class PayableChanges {
  count = $state(0);
  tell = () => void (this.count += 1);
}

export const payableChanges = new PayableChanges();
