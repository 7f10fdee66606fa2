import type { Element } from '@xmldom/xmldom';
import { childNamed, remove } from '../xml-tree.ts';

const signs =
  /<w:tr(?:\s[^>]*)?(?<!\/)>(?:\s*<w:tblPrEx>[\s\S]*?<\/w:tblPrEx>)?(?:\s*<w:trPr>([\s\S]*?)(?:<w:trPrChange\b[\s\S]*?<\/w:trPrChange>)?<\/w:trPr>)?|<\/w:tr>/g;

/**
 * Rows that begin later or end sooner than their table say how many columns they leave free. The editor doesn't know
 * that and would draw their cells in the wrong columns, so it gets an empty cell without lines there.
 */
export function fillRowGaps(xml: string): string {
  if (!/<w:grid(Before|After)\b/.test(xml)) return xml;
  const ends: string[] = [];
  return xml.replace(signs, (sign, properties: string = '') => {
    if (sign === '</w:tr>') return (ends.pop() ?? '') + sign;
    ends.push(gap(properties, 'After'));
    return sign + gap(properties, 'Before');
  });
}

function gap(properties: string, side: 'Before' | 'After') {
  const columns = Number(new RegExp(`<w:grid${side}\\b[^>]*w:val="(\\d+)"`).exec(properties)?.[1] ?? 0);
  if (!columns) return '';
  const lines = ['top', side === 'Before' ? 'left' : 'right', 'bottom'].map(
    (line) => `<w:${line} w:val="nil"/>`
  );
  return `<w:tc><w:tcPr><w:gridSpan w:val="${columns}"/><w:tcBorders>${lines.join('')}</w:tcBorders></w:tcPr><w:p><w:pPr><w:spacing w:before="0" w:after="0"/></w:pPr></w:p></w:tc>`;
}

/** Once such a cell is changed or deleted, its columns are cells like any other or gone. */
export function closeRowGap(row: Element, side: 'Before' | 'After') {
  const properties = childNamed(row, 'trPr');
  for (const name of [`grid${side}`, `w${side}`]) {
    const gap = childNamed(properties, name);
    if (gap) remove(gap);
  }
}

/** How many such cells a row has there. */
export function countRowGap(row: Element, side: 'Before' | 'After') {
  const columns = childNamed(childNamed(row, 'trPr'), `grid${side}`)?.getAttribute('w:val');
  return Number(columns) > 0 ? 1 : 0;
}
