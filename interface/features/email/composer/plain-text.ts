const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => signs[sign]!);

/** Blanks in a row would be drawn as one. */
export const toHtml = (text: string) =>
  escapeHtml(text)
    .replace(/^ | (?= )/gm, '&nbsp;')
    .replace(/\r?\n/g, '<br>');

/** What `toHtml` has made, or another program. */
export function toPlainText(html: string) {
  if (!/<[a-z][^>]*>/i.test(html) && !/&\w+;/.test(html)) return html;
  const lines = html.replace(/<br\s*\/?>|<\/(?:p|div)\s*>/gi, '\n');
  const text = new DOMParser().parseFromString(lines, 'text/html').body.textContent;
  return text.replace(/\u00a0/g, ' ').replace(/^\n+|\n+$/g, '');
}
