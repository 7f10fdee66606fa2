/** How a directory writes about a person (RFC 7643), as far as it is kept here. */
export type ScimUser = {
  /**
   * Empty if none was sent; keepPerson then refuses the person.
   */
  userName: string;
  externalId?: string;
  active: boolean;
  displayName?: string;
  /**
   * Parts stay as they were sent, so readers must test their types.
   */
  name?: Record<string, unknown>;
  emails?: Record<string, unknown>[];
  /**
   * A list, one object or a bare text, which rolesOf reads alike.
   */
  roles?: unknown;
};

export const userSchema = 'urn:ietf:params:scim:schemas:core:2.0:User';

type Fault =
  | 'invalidFilter'
  | 'invalidPath'
  | 'invalidSyntax'
  | 'invalidValue'
  | 'mutability'
  | 'noTarget'
  | 'uniqueness';

/**
 * Carries the HTTP status and, where one fits, the scimType of the SCIM error.
 */
export class ScimRefusal extends Error {
  readonly status: number;
  readonly scimType: Fault | undefined;

  constructor(status: number, message: string, scimType?: Fault) {
    super(message);
    this.status = status;
    this.scimType = scimType;
  }
}

/** Names count without their case. All others are taken and dropped. */
const keptFields = new Map(
  ['userName', 'externalId', 'displayName', 'active', 'name', 'emails', 'roles'].map((name) => [
    name.toLowerCase(),
    name
  ])
);

/** Directories write "False", which is a text and therefore true. */
function readFlag(value: unknown) {
  if (typeof value === 'boolean') return value;
  // "False" becomes "false" and then the flag. A missing value becomes the text "undefined" and is
  // refused, which is why active can't be removed.
  const text = String(value).toLowerCase();
  if (text !== 'true' && text !== 'false') throw new ScimRefusal(400, `active is ${text}`, 'invalidValue');
  return text === 'true';
}

/** A role comes as its value, or as a text that holds it in JSON. */
export function rolesOf({ roles = [] }: Pick<ScimUser, 'roles'>): string[] {
  // Wrapping and flattening makes a single role and a list the same.
  return [roles].flat().map((role) => {
    // A bare text has no value of its own, so it stands for itself.
    const value = String((role as { value?: unknown } | null)?.value ?? role);
    if (!value.startsWith('{')) return value.trim();
    try {
      // '{"id":"7","value":"Sales"}' gives "Sales". JSON without a value, or text that only begins
      // like JSON, is kept whole as the name.
      return String((JSON.parse(value) as { value?: unknown }).value ?? value).trim();
    } catch {
      return value.trim();
    }
  });
}

type Entry = Record<string, unknown>;
type Deed = 'add' | 'replace' | 'remove';
/**
 * `emails[type eq "work"].value` has the field emails, a filter by type for work, and the part
 * value.
 */
type Target = { field: string; filter?: { by: string; wanted: string }; part?: string };

/**
 * The urn contains colons itself and runs to the last one before the name: in a path that ends in
 * ":User:active" it ends with User, and the name is active.
 */
const pathForm =
  /^(?:(?<urn>urn:[^[]+):)?(?<name>[a-z]\w*)(?:\[(?<by>\w+) eq "?(?<wanted>[^"\]]*)"?\])?(?:\.(?<part>\w+))?$/i;

/** Such as `emails[type eq "work"].value`. Nothing for what isn't kept. */
function readPath(path: string): Target | undefined {
  const { urn, name = '', by, wanted = '', part } = pathForm.exec(path)?.groups ?? {};
  // A path that can't be read is an error, while a readable one to a field that isn't kept gives
  // undefined, and the caller passes over it.
  if (!name) throw new ScimRefusal(400, `There is no path "${path}"`, 'invalidPath');
  const field = keptFields.get(name.toLowerCase());
  if (!field || (urn && urn !== userSchema)) return;
  return { field, filter: by === undefined ? undefined : { by, wanted }, part };
}

/**
 * Whatever is no list counts as empty, and null entries are dropped, so callers can read fields of
 * the entries without a test.
 */
export const asList = (value: unknown) =>
  Array.isArray(value) ? (value as (Entry | null)[]).filter((entry) => entry !== null) : [];
/**
 * A Set, so that comparing two lists takes one pass through each.
 */
const valuesOf = (value: unknown) => new Set(asList(value).map((entry) => entry.value));
const isEntry = (value: unknown): value is Entry =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

function write(record: Entry, deed: Deed, { field, filter, part }: Target, value: unknown) {
  // The order of the branches matters: a filter goes before a part, since a path can have both.
  // Each branch puts a new value in the field and leaves the old list or object as it was.
  const known = record[field];
  if (filter) record[field] = writeEntry(asList(known), deed, filter, part, value);
  else if (part) {
    const { [part]: _gone, ...others } = isEntry(known) ? known : {};
    record[field] = deed === 'remove' ? others : { ...others, [part]: value };
  } else if (deed === 'remove') {
    // With a value only the entries of the same value go; without one the whole field does.
    const gone = valuesOf(value);
    if (gone.size > 0) record[field] = asList(known).filter((entry) => !gone.has(entry.value));
    else delete record[field];
  } else if (deed === 'add' && Array.isArray(value)) {
    // An entry that is sent takes the place of a known one with the same value: [a, b] and an
    // added [b, c] give [a, b, c], with b as it was sent. A "replace" with a list comes to the
    // last branch instead, and the old list is gone.
    const fresh = valuesOf(value);
    const kept = asList(known).filter((entry) => !fresh.has(entry.value));
    record[field] = [...kept, ...asList(value)];
  } else if (field === 'active') record[field] = readFlag(value);
  // What isn't named stays.
  else record[field] = isEntry(value) ? { ...(isEntry(known) ? known : {}), ...value } : value;
}

/** "replace" of an entry that isn't there yet is meant as "add". */
function writeEntry(
  list: Entry[],
  deed: Deed,
  { by, wanted }: NonNullable<Target['filter']>,
  part: string | undefined,
  value: unknown
) {
  // Compared as text and without case, so `primary eq "True"` finds an entry whose flag is true.
  const isMeant = (entry: Entry) => String(entry[by]).toLowerCase() === wanted.toLowerCase();
  if (deed === 'remove' && !part) return list.filter((entry) => !isMeant(entry));
  // A new entry must itself match the filter, or the step below would pass it by. For `type eq
  // "home"` it begins as { type: 'home' }, and for true it holds the flag and not the text.
  const named = { [by]: wanted.toLowerCase() === 'true' ? true : wanted };
  const entries = list.some(isMeant) ? list : [...list, named];
  return entries.map((entry) => {
    if (!isMeant(entry)) return entry;
    if (deed !== 'remove') return { ...entry, ...(part ? { [part]: value } : (value as Entry)) };
    // There is a part here: a removal without one has returned above.
    const { [part!]: _gone, ...others } = entry;
    return others;
  });
}

const mostLetters = 50_000;
/** Of addresses or roles: each operation goes through them all. */
const mostEntries = 500;
/**
 * The refusal for both limits.
 */
const tooMuch = () => new ScimRefusal(413, 'This is more than belongs to a person', 'invalidValue');

type Operation = { op?: unknown; path?: string; value?: unknown };

/** The person as he is after the operations of a PATCH. */
export function patchUser(user: ScimUser, operations: unknown): ScimUser {
  // A copy in depth, so the caller's person stays whole even if a later operation is refused.
  // readUser comes this way too, with a nearly empty person and one "replace".
  const next: Entry = structuredClone(user);
  if (!Array.isArray(operations)) throw new ScimRefusal(400, 'There are no Operations', 'invalidSyntax');
  for (const { op, path, value } of asList(operations) as Operation[]) {
    const deed = String(op).toLowerCase();
    if (deed !== 'add' && deed !== 'replace' && deed !== 'remove')
      throw new ScimRefusal(400, `There is no operation "${deed}"`, 'invalidSyntax');
    if (!path && deed === 'remove') throw new ScimRefusal(400, 'What is to be removed?', 'noTarget');
    if (!path && !isEntry(value)) throw new ScimRefusal(400, 'A value without a path', 'invalidSyntax');
    // Without a path each key of the value is read as one, so "name.familyName" works as a key
    // too.
    for (const [one, its] of path ? [[path, value] as const] : Object.entries(value as Entry)) {
      // The extension for enterprises, as a whole.
      if (/^urn:.*:User$/i.test(one)) continue;
      const target = readPath(one);
      if (!target) continue;
      write(next, deed, target, its);
      // Checked after every write, so the next operation never starts from a longer list. 500
      // entries pass, 501 don't.
      if (asList(next[target.field]).length > mostEntries) throw tooMuch();
    }
  }
  // Measured as JSON over the whole person, since few entries can be long as well.
  if (JSON.stringify(next).length > mostLetters) throw tooMuch();
  const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  // The fields below replace those of the spread, trimmed and of the right type. emails and roles
  // go out as they are, for asList and rolesOf to read.
  return {
    ...(next as ScimUser),
    userName: textOf(next.userName),
    active: readFlag(next.active),
    externalId: textOf(next.externalId) || undefined,
    name: isEntry(next.name) ? next.name : undefined,
    displayName: textOf(next.displayName) || undefined
  };
}

/** A whole record, as POST and PUT send it. */
export const readUser = (sent: unknown, { active }: Pick<ScimUser, 'active'> = { active: true }) =>
  patchUser({ userName: '', active }, [{ op: 'replace', value: isEntry(sent) ? sent : {} }]);
