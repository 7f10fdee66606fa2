import Type, { type Static, type TSchema } from 'typebox';
import { families, type Family, type FamilyAccess, type PermissionKey } from './permissions.ts';

/** Who may call: anybody, a signed-in user, a member of the call's company, or an operator of the service. */
export type Access =
  { kind: 'anyone' } | { kind: 'signed-in'; family?: Family } | { kind: 'operator' } | CompanyMembers;
type CompanyMembers = {
  kind: 'company';
  anyOf: readonly PermissionKey[];
  family?: Family;
  /** What is said among colleagues, and isn't for the company's outside accountants. */
  membersOnly?: true;
};

export const anyone = { kind: 'anyone' } as const;
/** Where the answer looks into the user's companies, `{ ...signedIn, family }` says by which family he gets into them. */
export const signedIn = { kind: 'signed-in' } as const;
export const operator = { kind: 'operator' } as const;

const members =
  (family?: Family) =>
  (...anyOf: PermissionKey[]): CompanyMembers => ({ kind: 'company', anyOf, family });

/**
 * Members of the call's company; with permissions named, those who hold any one of them. `company()` is for them and
 * their accountants alone. `company.invoices()` also lets API keys and support staff in that were given this family.
 */
export const company = Object.assign(
  members(),
  Object.fromEntries(families.map((family) => [family, members(family)])) as Record<
    Family,
    ReturnType<typeof members>
  >
);

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** Answers that are a file's bytes instead of a record. */
export const Bytes = Type.Unsafe<Blob>({ description: 'bytes' });
/** For answers and bodies without content. */
export const Nothing = Type.Unsafe<void>({ description: 'nothing' });

type Shape = {
  access: Access;
  query?: TSchema;
  body?: TSchema;
  answer?: TSchema;
  /** The body is a multipart form: so many files beside the fields of `body`. One "large" one may have many gigabytes. */
  files?: number | 'large';
  /** Path parameters that are secrets, such as a share link's token: the audit log shows their name only. */
  secretParams?: readonly string[];
  /** Calls that change nothing worth keeping, such as a token refresh, stay out of the audit log. */
  audit?: false;
  /** Who may only read the family may call this too, though it isn't a GET. */
  reads?: true;
  /** A POST that does nothing twice when it is sent again, though it has no operation's id. */
  isRepeatable?: true;
};

export type Endpoint<Path extends string = string, S extends Shape = Shape> = S & {
  method: Method;
  path: Path;
};

export function endpoint<const Path extends string, const S extends Shape>(
  method: Method,
  path: Path,
  shape: S
): Endpoint<Path, S> {
  return { method, path, ...shape };
}

/** What a key or a support grant needs for this request; none opens the others. */
export function familyAccess({ method, access, reads }: Endpoint): FamilyAccess | undefined {
  if (!('family' in access) || !access.family) return;
  return `${access.family}:${method === 'GET' || reads ? 'read' : 'write'}`;
}

type ParamName<Path> = Path extends `${string}:${infer Rest}`
  ? Rest extends `${infer Name}/${infer Tail}`
    ? Name | ParamName<Tail>
    : Rest
  : never;

export type Params<E> = E extends Endpoint<infer Path> ? Record<ParamName<Path>, string> : never;
export type Query<E> = E extends { query: infer Schema extends TSchema }
  ? Static<Schema>
  : Record<never, never>;
export type Body<E> = E extends { body: infer Schema extends TSchema } ? Static<Schema> : undefined;
export type Answer<E> = E extends { answer: infer Schema extends TSchema } ? Static<Schema> : void;

/** The address of a call below the service's base, with its parameters filled in. */
export function fillPath(path: string, params: Record<string, string> = {}) {
  return path.replace(/:([A-Za-z]+)/g, (_, name: string) => {
    const value = params[name];
    if (!value) throw new Error(`The address ${path} needs "${name}"`);
    return encodeURIComponent(value);
  });
}
