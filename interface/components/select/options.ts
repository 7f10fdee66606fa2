import type { IconName } from '../icons.ts';
import { foldLetters } from '#domain/search-text.ts';

/** One choice, as every select reads it. */
export type Option<Value extends string = string> = {
  value: Value;
  label: string;
  /** A short code that people know the choice by, for instance a unit's "KGM". */
  code?: string;
  /** A few quiet words that tell choices of the same name apart. */
  hint?: string;
  icon?: IconName;
  disabled?: boolean;
};

export type OptionGroup = { label?: string; options: Option[] };

/** What a search leaves of the options, cut to as many as may be drawn at once. */
export function narrowOptions(groups: OptionGroup[], searchText: string, limit = Infinity) {
  const words = foldLetters(searchText).split(/\s+/).filter(Boolean);
  const isMeant = ({ label, code = '', hint = '' }: Option) =>
    [label, code, hint].some((text) => foldLetters(text) === words.join(' '));
  /** Enter takes the first: whoever types "m" doesn't want square kilometres. */
  const find = (options: Option[]) => {
    const found = options.filter((option) => matches(option, words));
    return [...new Set([...found.filter(isMeant), ...found])];
  };
  const matching = groups.map((group) => ({
    ...group,
    options: words.length ? find(group.options) : group.options
  }));
  const total = matching.reduce((sum, group) => sum + group.options.length, 0);

  const drawn: (OptionGroup & { start: number })[] = [];
  let start = 0;
  for (const group of matching) {
    const options = group.options.slice(0, limit - start);
    if (options.length > 0) drawn.push({ ...group, options, start });
    start += options.length;
  }
  return { groups: drawn, options: drawn.flatMap((group) => group.options), total };
}

function matches(option: Option, words: string[]) {
  const text = foldLetters(`${option.code ?? ''} ${option.label} ${option.hint ?? ''}`);
  return words.every((word) => text.includes(word));
}
