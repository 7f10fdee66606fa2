import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { cellAddress, cellPlace } from './references.ts';
import { attributeOf, placeElement } from './sheet-xml.ts';

/** A note, an answer to it, and the box that shows it. Each kind lies in a part of its own beside the sheet. */
const notePattern = /<(comment|threadedComment|v:shape)\b[^>]*>[\s\S]*?<\/\1>/g;
const partsOfNotes = (file: SheetPackage, sheet: SheetPart) =>
  [...file.relations(sheet.path)].filter(([, part]) => /comment|\.vml$/i.test(part));

const boxPlace = /(<x:Row>\s*)(\d+)([\s\S]*?<x:Column>\s*)(\d+)/;

/** Boxes of other kinds, such as buttons, belong to no cell. */
function cellOf(note: string) {
  const [, , row, , column] = boxPlace.exec(note) ?? [];
  return row && column
    ? cellAddress(Number(row), Number(column))
    : attributeOf(/^<[^>]*>/.exec(note)![0], 'ref');
}

function withCell(note: string, cell: string) {
  const was = cellPlace(cellOf(note)!);
  const { row, column } = cellPlace(cell);
  return note
    .replace(/^(<[^>]*\sref=")[^"]*/, `$1${cell}`)
    .replace(boxPlace, `$1${row}$3${column}`)
    .replace(/(<x:Anchor>)([^<]*)/, (_tag, start: string, anchor: string) => {
      // Left, top, right and bottom, each with a distance in pixels behind it.
      const moved = anchor.split(',').map((text, at) => {
        const by = [column - was.column, 0, row - was.row, 0][at % 4]!;
        return Math.max(0, Number(text) + by);
      });
      return start + moved.join(', ');
    });
}

/** `placeOf` answers where the note of a cell stands now; where it answers nothing, the note goes. */
export function shiftNotes(
  file: SheetPackage,
  sheet: SheetPart,
  placeOf: (cell: string) => string | undefined
) {
  for (const [, part] of partsOfNotes(file, sheet)) {
    file.change(part, (xml) =>
      xml.replace(notePattern, (note) => {
        const cell = cellOf(note);
        const place = cell && placeOf(cell);
        return place ? withCell(note, place) : cell ? '' : note;
      })
    );
  }
}

/** Notes follow cells that went elsewhere, and take the place of those that are there. `placeOf` answers only for these. */
export function moveNotes(
  file: SheetPackage,
  from: SheetPart,
  to: SheetPart,
  placeOf: (cell: string) => string | undefined
) {
  for (const [id, part] of partsOfNotes(file, from)) {
    const moved = new Map<string, string>();
    file.change(part, (xml) =>
      xml.replace(notePattern, (note) => {
        const place = placeOf(cellOf(note) ?? '');
        if (!place) return note;
        moved.set(place, (moved.get(place) ?? '') + withCell(note, place));
        return '';
      })
    );
    if (!moved.size) continue;
    const target = from === to ? part : partFor(file, from, id, to);
    file.change(target, (xml) => {
      const others = xml.replace(notePattern, (note) => (moved.has(cellOf(note) ?? '') ? '' : note));
      const added = [...moved.values()].join('');
      return from === to ? withNotes(others, added) : withForeignNotes(others, added, file.read(part));
    });
  }
}

const withNotes = (xml: string, notes: string) =>
  xml
    .replace(/<(commentList|ThreadedComments)\b([^>]*)\/>/, '<$1$2></$1>')
    .replace(/(?=<\/(?:commentList|ThreadedComments|xml)>)/, () => notes);

/** Notes name their authors by numbers, and boxes have numbers of their own. */
function withForeignNotes(xml: string, notes: string, source: string) {
  const authors = /<authors>([\s\S]*?)<\/authors>/;
  const known = xml.match(/<author\b/g)?.length ?? 0;
  let box = Math.max(0, ...Array.from(xml.matchAll(/"_x0000_s(\d+)"/g), ([, number]) => Number(number)));
  return withNotes(
    xml.replace(authors, (_list, names: string) => `<authors>${names}${authors.exec(source)?.[1]}</authors>`),
    notes
      .replace(/\bauthorId="(\d+)"/g, (_id, number: string) => `authorId="${Number(number) + known}"`)
      .replace(/"_x0000_s\d+"/g, () => `"_x0000_s${++box}"`)
  );
}

/** The part of another sheet that holds the same kind of notes. It gets one where it had none. */
function partFor(file: SheetPackage, from: SheetPart, id: string, to: SheetPart): string {
  const type = file.typeOfRelation(from.path, id);
  // Pictures in the head of a page lie in such a part, too.
  const [, head] = /<legacyDrawingHF\b[^>]*:id="([^"]*)"/.exec(file.read(to.path)) ?? [];
  const known = [...file.relations(to.path)].find(
    ([other]) => other !== head && file.typeOfRelation(to.path, other) === type
  );
  if (known) return known[1];
  const source = file.relations(from.path).get(id)!;
  const empty = file
    .read(source)
    .replace(notePattern, '')
    .replace(/<author\b[^>]*>[^<]*<\/author>|<author\/>/g, '');
  const part = file.addLike(source, empty);
  const relation = file.relate(to.path, type!, `/${part}`);
  if (part.endsWith('.vml'))
    file.change(to.path, (xml) => placeElement(xml, 'legacyDrawing', `<legacyDrawing ${relation}/>`));
  return part;
}
