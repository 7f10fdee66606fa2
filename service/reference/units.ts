import type { ExchangeUnit } from '#contract/reference.ts';
import { otherUnits, usualUnits, type UnitRow } from '#domain/exchange-units.ts';

const toUnit =
  (IsOnShortList: boolean) =>
  ([Code, Symbol, NameSrbLtn, NameEng]: UnitRow): ExchangeUnit => ({
    Code,
    Symbol,
    NameEng,
    NameSrbLtn,
    IsOnShortList
  });

export const exchangeUnits = [...usualUnits.map(toUnit(true)), ...otherUnits.map(toUnit(false))];
