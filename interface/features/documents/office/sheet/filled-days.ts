import { AutoFillRules } from '@univerjs/preset-sheets-core';
import { Direction } from '@univerjs/presets';

const dayLength = 86_400_000;
const firstDay = Date.UTC(1899, 11, 30);

/** Months count on from year to year. A day behind the last one of its month is the last one. */
const monthOf = (date: Date) => date.getUTCFullYear() * 12 + date.getUTCMonth();
const lastIn = (month: number) => new Date(Date.UTC(2000, month - 24_000 + 1, 0)).getUTCDate();
const dayIn = (month: number, day: number) =>
  (Date.UTC(2000, month - 24_000, Math.min(day, lastIn(month))) - firstDay) / dayLength;

/** What comes behind days that lie whole months apart: behind 31.1. and 28.2. comes 31.3. Nothing for others. */
export function nextMonths(days: number[], count: number): number[] | undefined {
  const dates = days.map((day) => new Date(firstDay + day * dayLength));
  const [first = 0, second = first] = dates.map(monthOf);
  const isLast = dates.every((date) => date.getUTCDate() === lastIn(monthOf(date)));
  const day = isLast ? 31 : Math.max(...dates.map((date) => date.getUTCDate()));
  const step = second - first;
  const dayAt = (place: number) => dayIn(first + place * step, day);
  if (!step || days.some((one, place) => one !== dayAt(place))) return;
  return Array.from({ length: count }, (_, place) => dayAt(days.length + place));
}

const applyFunctions = AutoFillRules.dateRule.applyFunctions!;
const fillByDays = applyFunctions.SERIES!;

/** The library would go on by as many days as lie between the first ones. */
applyFunctions.SERIES = (source, count, direction, ...rest) => {
  const isBack = direction === Direction.UP || direction === Direction.LEFT;
  const inOrder = <Item>(items: Item[]) => (isBack ? items.toReversed() : items);
  const days = nextMonths(inOrder(source.data.map((cell) => Number(cell?.v))), count);
  if (!days) return fillByDays(source, count, direction, ...rest);
  return inOrder(days).map((v, place) => ({ ...source.data[place % source.data.length], v }));
};
