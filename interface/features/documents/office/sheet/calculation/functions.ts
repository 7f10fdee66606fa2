import {
  functionDate,
  functionLogical,
  functionLookup,
  functionMath,
  functionMeta,
  functionStatistical,
  functionText,
  type ArrayValueObject,
  type BaseFunction,
  type BaseValueObject
} from '@univerjs/preset-sheets-core';

type Calculate = (this: BaseFunction, ...values: BaseValueObject[]) => BaseValueObject;
type Listed = [{ prototype: { calculate: Calculate } }, string];

const lists = {
  functionDate,
  functionLogical,
  functionLookup,
  functionMath,
  functionMeta,
  functionStatistical,
  functionText
};
const functions = new Map(
  (Object.values(lists).flat() as Listed[]).map(([{ prototype }, name]) => [name, prototype])
);

export const namesIn = (list: keyof typeof lists) => (lists[list] as Listed[]).map(([, name]) => name);
export const allFunctions = () => functions.keys();

export function functionNamed(name: string) {
  const found = functions.get(name);
  if (!found) throw new Error(`The sheet library calculates no ${name} any more`);
  return found;
}

/** Gives functions of the library another way to calculate, which may use the one before. */
export function change(names: Iterable<string>, by: (calculate: Calculate, name: string) => Calculate) {
  for (const name of names) {
    const changed = functionNamed(name);
    changed.calculate = by(changed.calculate, name);
  }
}

/** Functions that get other values than the formula names. */
export const changeValues = (
  names: Iterable<string>,
  by: (value: BaseValueObject, place: number, name: string) => BaseValueObject
) =>
  change(names, (calculate, name) => {
    return function (...values) {
      return calculate.apply(
        this,
        values.map((value, place) => by(value, place, name))
      );
    };
  });

export const isArray = (value: BaseValueObject | undefined): value is ArrayValueObject =>
  value?.isArray?.() ?? false;

/** One value, or each of many. */
export const each = (
  value: BaseValueObject,
  act: (one: BaseValueObject) => BaseValueObject
): BaseValueObject => (isArray(value) ? value.mapValue((one) => act(one)) : act(value));
