import type { SheetPackage } from './sheet-package.ts';
import { attributeOf, decodeXml } from './sheet-xml.ts';

/** Pivot tables have a copy of their cells, and name the sheet and the range that these come from. */
export function changePivotSources(file: SheetPackage, change: (tag: string, sheet: string) => string) {
  for (const part of file.names.filter((name) => /pivotCacheDefinition\d*\.xml$/.test(name))) {
    file.change(part, (xml) =>
      xml.replace(/<worksheetSource\b[^>]*>/, (tag) =>
        change(tag, decodeXml(attributeOf(tag, 'sheet') ?? ''))
      )
    );
  }
}
