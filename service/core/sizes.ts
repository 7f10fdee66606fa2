import { Bytes, type Endpoint } from '#contract/endpoint.ts';

/** Enough for what holds no long texts and no long lists; whatever a contract leaves open fits in here. */
export const usualBody = 100 * 1024;
/** Strangers send a few fields, and any number of them may come at once. */
const strangersBody = 10 * 1024;
/** No real record comes near what the longest lists of its contract could hold with every text at its longest. */
const largestBody = 10 * 1024 * 1024;
/** Letters that aren't English ones take two or three. */
const bytesOfLetter = 3;
const longestKey = 200;
/** Dates, amounts, and what else its pattern ends. */
const longestPatterned = 300;

type Part = {
  anyOf?: Part[];
  allOf?: Part[];
  enum?: unknown[];
  const?: unknown;
  type?: string;
  maxLength?: number;
  format?: string;
  pattern?: string;
  items?: Part;
  maxItems?: number;
  properties?: Record<string, Part>;
  patternProperties?: Record<string, Part>;
  maxProperties?: number;
};

/** How many bytes a value of this schema can have as JSON. Infinity where it has no end. */
function sizeOf(part: Part): number {
  const longest = (values: unknown[]) => Math.max(...values.map((value) => JSON.stringify(value).length));
  if (part.anyOf) return Math.max(...part.anyOf.map(sizeOf));
  if (part.allOf) return part.allOf.reduce((sum, one) => sum + sizeOf(one), 0);
  if (part.enum) return longest(part.enum);
  if ('const' in part) return longest([part.const]);
  if (part.type === 'string') {
    const { maxLength = part.format || part.pattern ? longestPatterned : Infinity } = part;
    return 2 + maxLength * bytesOfLetter;
  }
  if (part.type === 'array') return 2 + (part.maxItems ?? Infinity) * (1 + sizeOf(part.items ?? {}));
  if (part.type === 'object') {
    const fields = Object.entries(part.properties ?? {}).map(
      ([name, field]) => name.length + 4 + sizeOf(field)
    );
    const entries = Object.values(part.patternProperties ?? {}).map(
      (entry) => (part.maxProperties ?? Infinity) * (longestKey * bytesOfLetter + 4 + sizeOf(entry))
    );
    return [...fields, ...entries].reduce((sum, size) => sum + size, 2);
  }
  // Numbers, flags, and what may be anything.
  return 30;
}

/** How many bytes a request may bring beside its files, as its contract says. */
export function largestBodyOf({ method, path, access, body }: Endpoint) {
  const usual = access.kind === 'anyone' ? strangersBody : usualBody;
  if (!body || body === Bytes) return usual;
  const size = sizeOf(body as Part);
  if (size < Infinity) return Math.min(largestBody, Math.max(usual, size));
  const fields = Object.entries((body as Part).properties ?? {});
  const endless = fields.filter(([, field]) => sizeOf(field) === Infinity).map(([name]) => name);
  throw new Error(`${method} ${path}: ${endless.join(', ')} can have any length`);
}

/** More than any contract allows; an invoice of 1,000 lines has 20,000. */
const mostValues = 100_000;
const [quote, backslash, comma, list, record] = [...'"\\,[{'].map((sign) => sign.charCodeAt(0));

/**
 * Whether JSON holds more values than we take. Nobody else gets an answer while it is read, which takes a
 * hundred times as long for empty lists as for a text of that length.
 */
export function isOverfull(json: string) {
  let values = 0;
  for (let at = 0; json.length > mostValues && at < json.length; at++) {
    const sign = json.charCodeAt(at);
    if (sign === quote) {
      while (++at < json.length && json.charCodeAt(at) !== quote) if (json.charCodeAt(at) === backslash) at++;
    } else if ((sign === comma || sign === list || sign === record) && ++values > mostValues) return true;
  }
  return false;
}
