import Type, { type Static, type TSchema } from 'typebox';
import type { PermissionKey } from './permissions.ts';

/** Who may call: anybody, a signed-in user, a member of the call's company, or an operator of the service. */
export type Access =
  | { kind: 'anyone' }
  | { kind: 'signed-in' }
  | { kind: 'operator' }
  | { kind: 'company'; anyOf: readonly PermissionKey[] };

export const anyone = { kind: 'anyone' } as const;
export const signedIn = { kind: 'signed-in' } as const;
export const operator = { kind: 'operator' } as const;

/** Members of the call's company; with permissions named, those who hold any one of them. */
export const company = (...anyOf: PermissionKey[]) => ({ kind: 'company', anyOf }) as const;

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
  /** The body is a multipart form: files beside the fields of `body`. "large" ones may have many gigabytes. */
  files?: true | 'large';
  /** Path parameters that are secrets, such as a share link's token: the audit log shows their name only. */
  secretParams?: readonly string[];
  /** Calls that change nothing worth keeping, such as a token refresh, stay out of the audit log. */
  audit?: false;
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
