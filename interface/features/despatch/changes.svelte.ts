/** Lists and open documents load again when a dispatch or receipt advice has changed here. */
class DespatchChanges {
  count = $state(0);
  tell = () => void (this.count += 1);
}

export const despatchChanges = new DespatchChanges();
