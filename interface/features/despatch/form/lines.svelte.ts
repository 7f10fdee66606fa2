import type { DespatchFormItem } from '#contract/despatch-advices.ts';
import { exact, isAbove } from '#domain/money.ts';
import { defaultUnit } from '#domain/units.ts';

type Entry = Pick<DespatchFormItem, 'naziv_artikla' | 'sifra_artikla' | 'kolicina' | 'jedinica'>;

const emptyEntry = (): Entry => ({
  naziv_artikla: '',
  sifra_artikla: '',
  kolicina: 1,
  jedinica: defaultUnit
});

/** A line with everything that isn't known of it left empty. */
const toLine = (known: Partial<DespatchFormItem>, place: number, id: string): DespatchFormItem => ({
  kupcev_id: '',
  standardni_id: '',
  serijski_broj: '',
  lot_broj: '',
  datum_proizvodnje: '',
  rok_upotrebe: '',
  naziv_artikla: '',
  sifra_artikla: '',
  _expanded: false,
  ...known,
  id,
  redni_broj: place,
  kolicina: isAbove(exact(known.kolicina)) ? known.kolicina! : '1',
  jedinica: known.jedinica || defaultUnit
});

/** The goods that leave. */
export class DespatchLines {
  rows = $state.raw<DespatchFormItem[]>([]);
  entry = $state.raw(emptyEntry());

  /** Makes the entry row a line; without a name there is none. */
  addItemLine() {
    if (!this.entry.naziv_artikla.trim()) return false;
    this.rows = [...this.rows, toLine(this.entry, this.rows.length + 1, crypto.randomUUID())];
    this.entry = emptyEntry();
    return true;
  }

  changeEntry(changes: Partial<Entry>) {
    this.entry = { ...this.entry, ...changes };
  }

  /**
   * Takes over lines from elsewhere. Two windows know the lines of one draft by the same ids; where these are missing or
   * repeat, by their places.
   */
  load(lines: Partial<DespatchFormItem>[]) {
    const ids = new Set<string>();
    this.rows = lines.map(({ id = '', ...line }, index) => {
      const own = id && !ids.has(id) ? id : `line ${index + 1}`;
      ids.add(own);
      return toLine(line, index + 1, own);
    });
  }

  change({ id }: DespatchFormItem, changes: Partial<DespatchFormItem>) {
    this.rows = this.rows.map((row) => (row.id === id ? { ...row, ...changes } : row));
  }

  remove({ id }: DespatchFormItem) {
    this.rows = this.rows
      .filter((row) => row.id !== id)
      .map((row, index) => ({ ...row, redni_broj: index + 1 }));
  }
}
