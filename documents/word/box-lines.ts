/** Nobody sees it, and texts don't have it. */
const sign = '\u206F';
const ends = /<w:p(?:\s[^>]*)?>|<\/w:p>/g;

/** Without a letter the editor shows no line for a paragraph that holds nothing but text boxes. */
export function showBoxLines(xml: string): string {
  if (!xml.includes('<w:txbxContent')) return xml;
  let depth = 0;
  let start = 0;
  return xml.replace(ends, (end, at: number) => {
    if (end.endsWith('/>')) return end;
    depth += end === '</w:p>' ? -1 : 1;
    if (depth > 0) {
      if (depth === 1 && end !== '</w:p>') start = at;
      return end;
    }
    const paragraph = xml.slice(start, at);
    const isBare = paragraph.includes('<w:txbxContent') && !/<w:t[\s>]/.test(paragraph.replace(objects, ''));
    return isBare ? `<w:r><w:t>${sign}</w:t></w:r>${end}` : end;
  });
}

const objects = /<w:(drawing|pict)[\s>].*<\/w:\1>/gs;

export const withoutBoxLines = (xml: string) => xml.replaceAll(sign, '');
