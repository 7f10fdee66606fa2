import { strFromU8, strToU8 } from 'fflate';
import type { Parts } from '../package-relations.ts';

/**
 * The editor writes a number of its own, but not that a paragraph lacks the one its style gives it: the file has to say
 * so, or the number comes back and moves all that follow.
 */
export function leaveOutNumbers(parts: Parts, names: string[], ids: string[] = []) {
  if (ids.length === 0) return;
  const paragraph = new RegExp(
    `(<w:p\\b[^>]*w14:paraId="(?:${ids.join('|')})"[^>]*>)(<w:pPr>(?:<w:pStyle\\b[^>]*>)?)?`,
    'g'
  );
  const none = '<w:numPr><w:numId w:val="0"/></w:numPr>';
  for (const name of names.filter((one) => parts[one]))
    parts[name] = strToU8(
      strFromU8(parts[name]!).replace(paragraph, (_whole, start: string, properties?: string) =>
        properties ? start + properties + none : `${start}<w:pPr>${none}</w:pPr>`
      )
    );
}
