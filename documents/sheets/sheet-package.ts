import { strFromU8, strToU8 } from 'fflate';
import { packParts, unpackParts } from '../pack-parts.ts';
import { dropDeleted, relationsPath, resolveTarget, type Parts } from '../package-relations.ts';
import { withUsualPrefixes } from '../usual-prefixes.ts';
import { attributeOf, decodeXml, withAddresses } from './sheet-xml.ts';

export type SheetPart = { id: string; name: string; path: string; state: string; relationId: string };

/** Not a workbook, or a damaged one. */
export class InvalidWorkbook extends Error {}

/** The prefix of a part's root, in the namespaces whose names are sought here without one. */
const ownPrefix =
  /<(\w+):\w+\b[^>]*\sxmlns:\1=["'][^"']*\/(?:spreadsheetml\/(?:2006\/)?main|package\/2006\/(?:relationships|content-types))["']/;

const office = 'http://schemas.openxmlformats.org';

/** An empty element with an end of its own. The lists of a package have theirs, since entries are added before it. */
const emptyPair = /<(?!Types\b|Relationships\b)([\w:]+)((?:\s[^<>]*)?)><\/\1>/g;

/** The parts of an xlsx file as texts. Parts that nobody changes stay byte for byte. */
export class SheetPackage {
  readonly #parts: Parts;
  readonly #original: Parts;
  readonly #texts = new Map<string, string>();
  readonly #written = new Set<string>();

  constructor(xlsx: Uint8Array) {
    try {
      this.#parts = unpackParts(xlsx);
    } catch {
      throw new InvalidWorkbook('This is no workbook');
    }
    this.#original = { ...this.#parts };
    if (!this.#parts['xl/workbook.xml']) throw new InvalidWorkbook('This is no workbook');
  }

  get names() {
    return Object.keys(this.#parts);
  }

  /** Where cells are named beside the sheets themselves: in charts, and in the workbook's list of names. */
  get partsNamingCells() {
    return this.names.filter((path) => /^xl\/(workbook|charts\/[^/]+)\.xml$/.test(path));
  }

  has = (path: string) => path in this.#parts;

  /**
   * Some programs write a prefix before all names of a part, or close what is empty by a tag of its own. Here all parts
   * read alike.
   */
  read(path: string): string {
    let text = this.#texts.get(path);
    if (text === undefined) {
      text = this.#parts[path] ? strFromU8(this.#parts[path]) : '';
      const prefix = ownPrefix.exec(text.slice(0, 5000))?.[1];
      if (prefix) {
        text = text
          .replaceAll(`<${prefix}:`, '<')
          .replaceAll(`</${prefix}:`, '</')
          .replace(`xmlns:${prefix}=`, 'xmlns=');
      }
      if (path.endsWith('.vml')) text = withUsualPrefixes(text);
      text = text.replace(emptyPair, '<$1$2/>');
      if (isWorksheet(text)) text = withAddresses(text);
      this.#texts.set(path, text);
    }
    return text;
  }

  write(path: string, text: string) {
    if (this.read(path) === text && this.has(path)) return;
    this.#texts.set(path, text);
    // Many edits can follow: the bytes are written at the end.
    this.#parts[path] ??= new Uint8Array();
    this.#written.add(path);
  }

  change(path: string, change: (text: string) => string) {
    if (this.has(path)) this.write(path, change(this.read(path)));
  }

  remove(path: string) {
    delete this.#parts[path];
    this.#texts.delete(path);
    this.#written.delete(path);
  }

  /** Where the relations of a part lead to, by their ids. */
  relations(part: string): Map<string, string> {
    const tags = this.read(relationsPath(part)).matchAll(/<Relationship\b[^>]*>/g);
    return new Map(
      Array.from(tags, ([tag]) => [
        attributeOf(tag, 'Id') ?? '',
        resolveTarget(part, attributeOf(tag, 'Target') ?? '')
      ])
    );
  }

  #relation = (part: string, id: string) =>
    new RegExp(`<Relationship\\b[^>]*\\bId="${id}"[^>]*>`).exec(this.read(relationsPath(part)))?.[0] ?? '';
  typeOfRelation = (part: string, id: string) => attributeOf(this.#relation(part, id), 'Type');

  /** Leads from a part to another one, and answers the attributes by which the part can name it. */
  relate(part: string, type: string, target: string, mode = ''): string {
    const path = relationsPath(part);
    if (!this.has(path))
      this.write(path, `<Relationships xmlns="${office}/package/2006/relationships"></Relationships>`);
    const known = this.read(path);
    let number = 1;
    while (known.includes(`"rId${number}"`)) number++;
    const tag = `<Relationship Id="rId${number}" Type="${type}" Target="${target}"${mode}/>`;
    this.write(
      path,
      known.replace('</Relationships>', () => `${tag}</Relationships>`)
    );
    return `xmlns:r="${office}/officeDocument/2006/relationships" r:id="rId${number}"`;
  }

  /** The same relation for another part. It can lead to an address outside. */
  relateAlike(from: string, id: string, to: string): string {
    const tag = this.#relation(from, id);
    const isOutside = attributeOf(tag, 'TargetMode') === 'External';
    const target = isOutside ? attributeOf(tag, 'Target') : `/${this.relations(from).get(id)}`;
    return this.relate(to, attributeOf(tag, 'Type')!, target!, isOutside ? ' TargetMode="External"' : '');
  }

  unrelate(part: string, id: string) {
    this.change(relationsPath(part), (xml) => xml.replace(this.#relation(part, id), ''));
  }

  /** Adds a part of the same kind as another one, and answers where it lies. */
  addLike(part: string, text: string): string {
    let number = 1;
    const path = () => part.replace(/\d*(\.\w+)$/, `${number}$1`);
    while (this.has(path())) number++;
    this.write(path(), text);
    this.change('[Content_Types].xml', (xml) =>
      xml.replace(/<Override\b[^>]*>/g, (tag) =>
        attributeOf(tag, 'PartName') === `/${part}` ? tag + tag.replace(`/${part}`, `/${path()}`) : tag
      )
    );
    return path();
  }

  get sheets(): SheetPart[] {
    const targets = this.relations('xl/workbook.xml');
    return Array.from(this.read('xl/workbook.xml').matchAll(/<sheet\b[^>]*>/g), ([tag]) => {
      const relationId = /\s\w+:id="([^"]+)"/.exec(tag)?.[1] ?? '';
      return {
        id: `s${attributeOf(tag, 'sheetId')}`,
        name: decodeXml(attributeOf(tag, 'name') ?? ''),
        state: attributeOf(tag, 'state') ?? 'visible',
        path: targets.get(relationId) ?? '',
        relationId
      };
    }).filter(({ path }) => isWorksheet(this.read(path)));
  }

  pack() {
    for (const path of this.#written) this.#parts[path] = strToU8(this.#texts.get(path)!);
    dropDeleted(this.#parts, this.#original, 'xl/workbook.xml');
    return packParts(this.#parts);
  }
}

/** Charts and dialogs can be sheets, too. */
const isWorksheet = (part: string) => /<worksheet\b/.test(part.slice(0, 5000));
