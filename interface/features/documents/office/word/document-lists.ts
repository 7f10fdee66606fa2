import { computeListRendering, createNumberingMap } from '@eigenpal/docx-editor-core/docx';
import type { Document, NumberFormat } from '@eigenpal/docx-editor-core/types/document';
import type { NewList } from '#documents/word/lists.ts';
import type { ListedLine } from './pasted-lists.ts';

type Numbering = NonNullable<Document['package']['numbering']>;

/** The lists of the open document, and those that are pasted into it. */
export class DocumentLists {
  /** What the file has to define when it is saved. */
  readonly added: NewList[] = [];
  readonly #read: () => Numbering;
  #map?: ReturnType<typeof createNumberingMap>;

  constructor(read: () => Numbering) {
    this.#read = read;
  }

  add({ format, end, level, start }: ListedLine): number {
    const { nums, abstractNums } = this.#read();
    const number = Math.max(2, ...nums.map(({ numId }) => numId)) + 1;
    const abstractNumId = Math.max(-1, ...abstractNums.map((one) => one.abstractNumId)) + 1;
    this.added.push({ number, format, end, level, start });
    this.#map = undefined;
    const levels = Array.from({ length: 9 }, (_, ilvl) => ({
      ilvl,
      numFmt: format as NumberFormat,
      lvlText: `%${ilvl + 1}${end}`,
      pPr: { indentLeft: 720 * (ilvl + 1), indentFirstLine: -360, hangingIndent: true }
    }));
    abstractNums.push({ abstractNumId, levels });
    nums.push({ numId: number, abstractNumId, levelOverrides: [{ ilvl: level, startOverride: start }] });
    return number;
  }

  /** What a paragraph has to know of its list to be drawn as it will be once the file is opened again. */
  lookOf(numPr: { numId: number; ilvl: number }) {
    this.#map ??= createNumberingMap(this.#read());
    const look = computeListRendering(numPr, this.#map);
    const { indentLeft, indentFirstLine, hangingIndent } =
      this.#map.getLevel(numPr.numId, numPr.ilvl)?.pPr ?? {};
    return {
      numPr,
      indentLeft,
      indentFirstLine,
      hangingIndent,
      listIsBullet: look?.isBullet,
      listNumFmt: look?.numFmt,
      listMarker: look?.marker,
      listMarkerFontFamily: look?.markerFontFamily,
      listMarkerFontSize: look?.markerFontSize,
      listLevelNumFmts: look?.levelNumFmts,
      listAbstractNumId: look?.abstractNumId,
      listStartOverride: look?.startOverride
    };
  }
}
