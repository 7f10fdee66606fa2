import type { TSchema } from 'typebox';
import { Compile, type Validator } from 'typebox/compile';
import { DecodeUnsafe, HasCodec } from 'typebox/value';
import { Refusal } from './refusal.ts';

const validators = new WeakMap<TSchema, Validator>();
/** Whether something of what was sent is kept in another form, such as a name. */
const decoded = new WeakMap<TSchema, boolean>();

/** Reads what a caller sent: texts of an address become numbers and flags, fields that nobody asked for fall out. */
export function readInput(schema: TSchema, input: unknown, from: 'body' | 'query') {
  if (isDeeperThan(deepest, input)) {
    throw new Refusal(400, 'INVALID_REQUEST', 'The request is nested too deeply');
  }
  const validator = validatorOf(schema);
  const value = validator.Clean(from === 'query' ? validator.Convert(input) : input);
  if (validator.Check(value)) return decoded.get(schema) ? DecodeUnsafe({}, schema, value) : value;
  const [first] = validator.Errors(value);
  const field = fieldOf(first);
  throw new Refusal(400, 'INVALID_REQUEST', `${field || 'The request'}: ${first?.message ?? 'not valid'}`, {
    details: field ? { field } : {}
  });
}

/** No record of ours comes near this; far beyond it the checks themselves would run out of room. */
const deepest = 100;

const isDeeperThan = (levels: number, value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((inner) => isDeeperThan(levels - 1, inner)));

/** What is wrong with an answer of our own; a field too many counts, since it may be a secret. */
export function findAnswerFault(schema: TSchema, answer: unknown) {
  const sent: unknown = JSON.parse(JSON.stringify(answer ?? null));
  const validator = validatorOf(schema);
  if (!validator.Check(sent)) {
    const [first] = validator.Errors(sent);
    return `${first?.instancePath || 'The answer'}: ${first?.message}`;
  }
  const described = JSON.stringify(validator.Clean(structuredClone(sent)));
  return described === JSON.stringify(sent) ? undefined : 'The answer has fields that its contract lacks';
}

function validatorOf(schema: TSchema) {
  let validator = validators.get(schema);
  if (!validator) {
    validator = Compile(schema) as Validator;
    validators.set(schema, validator);
    decoded.set(schema, HasCodec(schema));
  }
  return validator;
}

type Fault = { instancePath: string; params: object } | undefined;

function fieldOf(fault: Fault) {
  const missing =
    fault && 'requiredProperties' in fault.params
      ? (fault.params.requiredProperties as string[])[0]
      : undefined;
  return [...(fault?.instancePath.split('/').slice(1) ?? []), ...(missing ? [missing] : [])].join('.');
}
