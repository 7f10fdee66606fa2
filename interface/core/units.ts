import { commonUnits, defaultUnit, normalizeUnitCode } from '#domain/units.ts';
import { exchangeLists, firstText } from './exchange-lists.ts';
import { formatNumber } from './format.ts';
import { getLanguage, translate, translateAny } from './language.svelte.ts';

type UnitOption = {
  value: string;
  label: string;
  /** Its sign, by which people look for it: "kg". */
  hint?: string;
  /** Among the units that the exchange offers first. */
  short: boolean;
};

const serbianNames = ['NameSrbLtn', 'nameSrbLtn', 'name_srb_ltn', 'Symbol', 'symbol', 'NameEng', 'nameEng'];
const englishNames = ['NameEng', 'nameEng', 'name_eng', 'Symbol', 'symbol', 'NameSrbLtn', 'nameSrbLtn'];

/** The units for invoice lines: the common ones, and those of the exchange once they are loaded. */
export function getMeasureUnits(): UnitOption[] {
  const common = commonUnits.map((code) =>
    withSign({ value: code, label: translate(`units.${code}`), short: true }, unitSign(code))
  );
  const listed = buildSefUnitOptions(exchangeLists.current?.unit_measures ?? [], getLanguage());
  if (listed.length === 0) return common;

  const units = new Map<string, UnitOption>(common.map((unit) => [unit.value, unit]));
  for (const unit of listed) {
    const { label, hint } = units.get(unit.value) ?? unit;
    units.set(unit.value, { ...unit, label, hint });
  }
  return [...units.values()].sort(byUse);
}

/** A unit in words: its code means nothing to people. */
export const unitName = (code: string) =>
  isCommon(code)
    ? translate(`units.${code}`)
    : (getMeasureUnits().find(({ value }) => value === code)?.label ?? code);

/** "Stk." for the code of pieces: where units are typed freely, what was typed stays as it is. */
export const unitSign = (unit: string) =>
  translateAny(`units.signs.${unit}`, { values: { count: 1 }, default: unit });

/** "1.240,5 m": as people write quantities. What is no number stays as it is. */
export function writeQuantity(quantity: string | number, unit: string) {
  const count = Number(quantity);
  const sign = translateAny(`units.signs.${unit}`, { values: { count }, default: unitName(unit) });
  const written = Number.isFinite(count) ? formatNumber(count, { maximumFractionDigits: 6 }) : quantity;
  return `${written} ${sign}`.trim();
}

const isCommon = (code: string): code is (typeof commonUnits)[number] =>
  (commonUnits as readonly string[]).includes(code);

export function buildSefUnitOptions(list: readonly object[], language = 'sr'): UnitOption[] {
  const names = language.startsWith('sr') ? serbianNames : englishNames;
  const units = new Map<string, UnitOption>();
  for (const unit of list) {
    const value = normalizeUnitCode(firstText(unit, 'Code', 'code', 'Value', 'value'));
    if (!value) continue;
    const short = firstText(unit, 'IsOnShortList', 'isOnShortList', 'is_on_short_list') === 'true';
    const option = { value, label: firstText(unit, ...names) || value, short };
    units.set(value, withSign(option, firstText(unit, 'Symbol', 'symbol')));
  }
  return [...units.values()].sort(byUse);
}

const withSign = (unit: UnitOption, sign: string): UnitOption =>
  sign && sign !== unit.label ? { ...unit, hint: sign } : unit;

function byUse(a: UnitOption, b: UnitOption) {
  const rank = (unit: UnitOption) => (unit.value === defaultUnit ? 0 : unit.short ? 1 : 2);
  return rank(a) - rank(b) || (a.value < b.value ? -1 : 1);
}
