const signs =
  /<w:p[\s>]|<\/w:p>|<w:fldChar\b[^>]*fldCharType="(\w+)"[^>]*?(?:\/>|>[\s\S]*?<\/w:fldChar>)|<w:instrText\b[\s\S]*?<\/w:instrText>/g;

type OpenField = { paragraph: number; pieces: [start: number, end: number][] };

/**
 * The editor hides the text of fields that go on over several paragraphs, such as a table of contents. Without their
 * signs it is text like any other.
 */
export function withoutLongFields(xml: string): string {
  const removed: OpenField['pieces'] = [];
  const open: OpenField[] = [];
  const paragraphs: number[] = [];
  let count = 0;
  for (const { 0: sign, 1: kind, index } of xml.matchAll(signs)) {
    if (sign === '</w:p>') paragraphs.pop();
    else if (sign.startsWith('<w:p')) paragraphs.push(++count);
    else {
      const paragraph = paragraphs.at(-1)!;
      if (kind === 'begin') open.push({ paragraph, pieces: [] });
      const field = kind === 'end' ? open.pop() : open.at(-1);
      field?.pieces.push([index, index + sign.length]);
      if (kind === 'end' && field?.paragraph !== paragraph) removed.push(...(field?.pieces ?? []));
    }
  }
  let result = '';
  let at = 0;
  for (const [start, end] of removed.sort(([one], [other]) => one - other)) {
    result += xml.slice(at, start);
    at = end;
  }
  return result + xml.slice(at);
}
