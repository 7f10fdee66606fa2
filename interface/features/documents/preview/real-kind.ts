import type { PreviewKind } from './policy.ts';

const packages: Partial<Record<PreviewKind, string>> = {
  word: 'word/document.xml',
  excel: 'xl/workbook.xml',
  presentation: 'ppt/presentation.xml'
};

/** What the bytes are. Files get wrong names on their way through mails and other systems. */
export async function realKindOf(file: Blob, named: PreviewKind): Promise<PreviewKind> {
  const head = await readText(file.slice(0, 1024));
  if (head.includes('%PDF-')) return 'pdf';
  if (/^(\x89PNG|\xff\xd8\xff|GIF8|RIFF....WEBP|II\*\0|MM\0\*|....ftyp(heic|heix|mif1|avif))/s.test(head)) {
    return 'image';
  }
  if (!head.startsWith('PK')) return named;
  // The names of what an archive holds stand at its end, beside those of a document that lies inside it.
  const names = await readText(file.slice(-65_536));
  const holds = (kind: PreviewKind) => names.includes(packages[kind] ?? '\0');
  const kinds = Object.keys(packages) as PreviewKind[];
  return holds(named) ? named : (kinds.find(holds) ?? named);
}

const readText = async (part: Blob) => new TextDecoder('latin1').decode(await part.arrayBuffer());
