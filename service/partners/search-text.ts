import { foldText } from '#domain/search-text.ts';

export type Named = { firm_name: string; pib?: string; mb?: string; jmbg?: string };

/** Begins with the name: that is what people type. */
export const searchTextOf = ({ firm_name: name, pib = '', mb = '', jmbg = '' }: Named) =>
  foldText([name, pib, mb, jmbg].join(' '));
