import { linesOf } from '#domain/mail-text.ts';

const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => signs[sign]!);

/** Blanks in a row would be drawn as one. */
const wordsToHtml = (text: string) => escapeHtml(text).replace(/^ | (?= )/gm, '&nbsp;');

const cell = '<td style="padding:0 16px 0 0;vertical-align:top">';
const toRow = (line: string) =>
  `<tr>${line
    .split('\t')
    .map((words) => `${cell}${wordsToHtml(words)}</td>`)
    .join('')}</tr>`;

/** Rows of a sheet are pasted with tabs between their cells. Programs draw a tab as a blank, but know tables. */
export function toHtml(text: string) {
  const lines = text.split(/\r?\n/);
  const hasCells = (line = '') => line.includes('\t');
  return lines
    .map((line, place) => {
      const isLast = place === lines.length - 1;
      if (!hasCells(line)) return wordsToHtml(line) + (isLast ? '' : '<br>');
      const [start, end] = [
        hasCells(lines[place - 1]) ? '' : '<table cellspacing="0">',
        hasCells(lines[place + 1]) ? '' : '</table>'
      ];
      return start + toRow(line) + end;
    })
    .join('');
}

/** What `toHtml` has made, or another program. */
export const toPlainText = (html: string) =>
  /<[a-z][^>]*>/i.test(html) || /&\w+;/.test(html) ? linesOf(html).replace(/^\n+|\n+$/g, '') : html;
