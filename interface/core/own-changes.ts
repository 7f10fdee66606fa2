import type { PlainMessageKey } from './failures.ts';
import { stableStringify } from './format.ts';
import { translate } from './language.svelte.ts';

/** What the form calls its fields, by the names that the record has for them. */
export type FieldLabels<Form> = { [Field in keyof Form & string]?: Label };
type Label = PlainMessageKey | { text: string };

/** Blanks around a text are no changes: they are never stored. */
const withoutBlanks = (record: string) =>
  JSON.parse(record, (_, value: unknown) => (typeof value === 'string' ? value.trim() : value)) as unknown;

/** What a form holds, for comparing it with what it held. */
export const writtenText = (form: unknown) => JSON.stringify(withoutBlanks(stableStringify(form) ?? 'null'));

const isSame = (one: unknown, other: unknown) => writtenText(one) === writtenText(other);

/**
 * Lays what the user has changed of a record on what somebody else has stored meanwhile; both began with what was
 * `seen`. `contested` are the fields that each has changed in his own way: the user's value stands there.
 */
export function mergeChanges<Form extends object>(seen: Form, own: Form, latest: Form) {
  const form = { ...latest };
  const contested: (keyof Form & string)[] = [];
  for (const field of Object.keys(own) as (keyof Form & string)[]) {
    const merged = mergeValue(seen[field], own[field], latest[field]);
    form[field] = merged.value as Form[typeof field];
    if (merged.isContested) contested.push(field);
  }
  return { form, contested };
}

type Merged = { value: unknown; isContested: boolean };
const agreed = (value: unknown): Merged => ({ value, isContested: false });

function mergeValue(seen: unknown, own: unknown, latest: unknown): Merged {
  // No record holds a file that was only chosen yet.
  if (own instanceof Blob) return agreed(own);
  if (isSame(own, seen) || isSame(own, latest)) return agreed(latest);
  if (isSame(latest, seen)) return agreed(own);
  if (Array.isArray(seen) && Array.isArray(own) && Array.isArray(latest))
    return mergeLists(seen, own, latest);
  // Half of one address and half of another are none.
  return { value: own, isContested: true };
}

/** What tells the entries of a list apart; nothing for lines, which are known by their place alone. */
function keyOf(entry: unknown) {
  if (typeof entry !== 'object' || entry === null) return entry;
  return 'id' in entry ? entry.id : undefined;
}

function mergeLists(seen: unknown[], own: unknown[], latest: unknown[]): Merged {
  if ([...own, ...latest].every((entry) => keyOf(entry) !== undefined)) return mergeSets(seen, own, latest);
  if (seen.length !== own.length || seen.length !== latest.length) return { value: own, isContested: true };
  const lines = seen.map((line, place) =>
    isSame(own[place], line)
      ? agreed(latest[place])
      : { value: own[place], isContested: !isSame(latest[place], line) }
  );
  return { value: lines.map(({ value }) => value), isContested: lines.some((line) => line.isContested) };
}

/**
 * Addresses, folders and the like: what one has added and what the other has taken away both hold. What one has changed
 * and the other taken away, both have changed.
 */
function mergeSets(seen: unknown[], own: unknown[], latest: unknown[]): Merged {
  const byKey = (list: unknown[]) => new Map(list.map((entry) => [keyOf(entry), entry]));
  const [before, mine, theirs] = [byKey(seen), byKey(own), byKey(latest)];
  const isNewIn = (list: typeof before, key: unknown) =>
    !before.has(key) || !isSame(list.get(key), before.get(key));
  const kept = [...theirs]
    .filter(([key]) => mine.has(key) || !before.has(key))
    .map(([key, entry]) =>
      mine.has(key) ? mergeValue(before.get(key), mine.get(key), entry) : agreed(entry)
    );
  const added = [...mine].filter(([key]) => !theirs.has(key) && isNewIn(mine, key));
  const isTakenAway = [...before.keys()].some(
    (key) =>
      (!theirs.has(key) && mine.has(key) && isNewIn(mine, key)) ||
      (!mine.has(key) && theirs.has(key) && isNewIn(theirs, key))
  );
  return {
    value: [...kept.map(({ value }) => value), ...added.map(([, entry]) => entry)],
    isContested: isTakenAway || kept.some(({ isContested }) => isContested)
  };
}

type Declaration<Form, Item> = {
  /** The record as it stands now; nothing where it is gone. */
  read: (id: string) => Promise<Item | undefined>;
  formOf: (record: Item) => Form;
  labels: FieldLabels<Form>;
  /** What the form holds now. */
  written: () => Form;
  fill: (form: Form) => unknown;
  /** The form holds what is stored: from here on it counts what the user changes. */
  started?: (record: Item) => void;
};

/** In milliseconds. So long a form works at least, so that the second press of a double one saves over nobody's head. */
const doublePress = 500;

/** Knows what the user has changed of a record, and keeps it when somebody else stores the record first. */
export class OwnChanges<Form extends object, Item> {
  readonly #declaration: Declaration<Form, Item>;
  #seen: Form;

  constructor(declaration: Declaration<Form, Item>, seen = declaration.written()) {
    this.#declaration = declaration;
    this.#seen = seen;
  }

  /** To be called once the form is filled. */
  start() {
    this.#seen = this.#declaration.written();
  }

  /**
   * What was stored comes into the form, and what the user has changed stays in it. The error tells him then what both
   * have changed. Where the record can't be read nothing happens, so that nothing is written over it either.
   */
  catchUp = async (id: string, error: unknown): Promise<Item | undefined> => {
    const { read, formOf, labels, written, fill, started } = this.#declaration;
    const [latest] = await Promise.all([
      read(id).catch(() => undefined),
      new Promise((resolve) => setTimeout(resolve, doublePress))
    ]);
    if (!latest) return;
    const [seen, own] = [this.#seen, written()];
    await fill(formOf(latest));
    // A form may hold it in a way of its own.
    const theirs = written();
    started?.(latest);
    const { form, contested } = mergeChanges(seen, own, theirs);
    this.#seen = theirs;
    await fill(form);
    noteContested(error, contested, labels);
    return latest;
  };
}

/** What both have changed, by the labels that the user reads. */
const contestedIn = new WeakMap<object, string[]>();

/** From now on the failure of a call also says which fields somebody else has changed as well as the user. */
function noteContested<Form>(error: unknown, fields: (keyof Form & string)[], labels: FieldLabels<Form>) {
  const names = fields.flatMap((field) => {
    const label: Label | undefined = labels[field];
    return typeof label === 'object' ? label.text : label ? translate(label) : [];
  });
  if (typeof error === 'object' && error) contestedIn.set(error, [...new Set(names)]);
}

/** The words for a record that somebody else has changed, where the form holds his changes by now. */
export function conflictText(error: unknown) {
  const fields = typeof error === 'object' && error ? contestedIn.get(error) : undefined;
  if (!fields) return;
  const told = translate('errors.recordChangedMeanwhile');
  return fields.length > 0
    ? `${told} ${translate('errors.changedByBoth', { values: { fields: fields.join(', ') } })}`
    : told;
}
