import { strFromU8 } from 'fflate';
import { unpackParts } from '../pack-parts.ts';
import { childNamed, parseXml } from '../xml-tree.ts';
import type { OfficeFamily } from './office-kind.ts';

export type OfficeDescription = {
  type: OfficeFamily;
  title: string;
  author: string;
  created: string | null;
  modified: string | null;
  /** Pages as the last program counted them, sheets or slides. */
  count: number | null;
  sheets?: string[];
};

/** What a file says about itself. */
export function describeOffice(file: Uint8Array, type: OfficeFamily): OfficeDescription {
  const parts = unpackParts(file, (name) =>
    /^(docProps\/(core|app)|xl\/workbook|ppt\/presentation)\.xml$/.test(name)
  );
  const read = (name: string) => (parts[name] ? parseXml(strFromU8(parts[name])).documentElement : undefined);
  const [core, app] = [read('docProps/core.xml'), read('docProps/app.xml')];
  const text = (name: string) => childNamed(core, name)?.textContent ?? '';
  const sheets = Array.from(read('xl/workbook.xml')?.getElementsByTagNameNS('*', 'sheet') ?? [], (sheet) =>
    String(sheet.getAttribute('name'))
  );
  const slides = read('ppt/presentation.xml')?.getElementsByTagNameNS('*', 'sldId').length;
  const counts = {
    word: Number(childNamed(app, 'Pages')?.textContent) || null,
    sheet: sheets.length,
    slides: slides ?? 0
  };
  return {
    type,
    title: text('title'),
    author: text('creator'),
    created: text('created') || null,
    modified: text('modified') || null,
    count: counts[type],
    ...(type === 'sheet' && { sheets })
  };
}
