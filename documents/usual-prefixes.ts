const usualPrefixes: Record<string, string> = {
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main': 'w',
  'http://purl.oclc.org/ooxml/wordprocessingml/main': 'w',
  'http://schemas.microsoft.com/office/word/2010/wordml': 'w14',
  'http://schemas.openxmlformats.org/markup-compatibility/2006': 'mc',
  'http://schemas.openxmlformats.org/officeDocument/2006/relationships': 'r',
  'http://purl.oclc.org/ooxml/officeDocument/relationships': 'r',
  'http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing': 'wp',
  'http://purl.oclc.org/ooxml/drawingml/wordprocessingDrawing': 'wp',
  'urn:schemas-microsoft-com:vml': 'v',
  'urn:schemas-microsoft-com:office:office': 'o',
  'urn:schemas-microsoft-com:office:excel': 'x'
};

const tags = /<\/?[\w.:-]+(?:\s+[\w.:-]+\s*=\s*(?:"[^"]*"|'[^']*'))*\s*\/?>/g;

const prefixLists = /(\s(?:\w+:)?(?:Ignorable|MustUnderstand|Requires)=")([^"]*)/g;

/** A program may name the format's namespaces as it likes. Here their names are sought by the prefixes of most. */
export function withUsualPrefixes(xml: string): string {
  const others = new Map<string, string>();
  for (const [, prefix = '', address = ''] of xml.matchAll(/\sxmlns:([\w.-]+)="([^"]*)"/g)) {
    const usual = usualPrefixes[address];
    if (usual && usual !== prefix) others.set(prefix, usual);
  }
  if (!others.size) return xml;

  const known = [...others.keys()].join('|');
  const names = new RegExp(`(^</?|\\s)(${known}):(?=[\\w.-]+(?:$|\\s*=\\s*["']|[\\s/>]))`, 'g');
  return xml.replace(tags, (tag) =>
    tag
      .replace(/\sxmlns:([\w.-]+)=("[^"]*")/g, (declaration, prefix: string, address: string) => {
        const usual = others.get(prefix);
        if (!usual) return declaration;
        return tag.includes(`xmlns:${usual}=`) ? '' : ` xmlns:${usual}=${address}`;
      })
      .replace(names, (_name, start: string, prefix: string) => `${start}${others.get(prefix)}:`)
      .replace(
        prefixLists,
        (_list, start: string, prefixes: string) =>
          start + prefixes.replace(/\S+/g, (prefix) => others.get(prefix) ?? prefix)
      )
  );
}
