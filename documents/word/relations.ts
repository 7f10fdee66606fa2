import { strFromU8, strToU8 } from 'fflate';
import { relationsPath, resolveTarget, type Parts } from '../package-relations.ts';

type Relation = { type: string; target: string; isOutside: boolean; parts: Parts };

const attribute = / (r:\w+|o:relid)="([^"]+)"/g;

/**
 * The editor gives its relations new ids and stores pictures again at each saving. While versions are compared, parts
 * name a relation by what it leads to; afterwards by an id of the original, or a new one.
 */
export class Relations {
  readonly #part: string;
  readonly #known: Relation[] = [];
  readonly #numbers = new Map<string, number>();
  readonly #fingerprints = new Map<Uint8Array, string>();

  constructor(part: string) {
    this.#part = part;
  }

  nameByTarget(xml: string, parts: Parts): string {
    const relations = readRelations(parts, this.#part);
    return xml.replace(attribute, (whole, name: string, id: string) => {
      const relation = relations.get(id);
      return relation ? ` ${name}="~${this.#numberOf(relation)}"` : whole;
    });
  }

  /** Gives the part its ids again, and adds to `original` what only the edited version has. */
  nameById(xml: string, original: Parts): string {
    const own = new Map(
      [...readRelations(original, this.#part)].map(([id, one]) => [this.#numberOf(one), id])
    );
    const added: string[] = [];
    const result = xml.replace(/="~(\d+)"/g, (_whole, digits: string) => {
      const number = Number(digits);
      let id = own.get(number);
      if (!id) {
        id = `rIdNew${own.size + 1}`;
        own.set(number, id);
        added.push(addRelation(id, this.#known[number]!, original));
      }
      return `="${id}"`;
    });
    if (added.length) listRelations(original, this.#part, added.join(''));
    return result;
  }

  #numberOf(relation: Relation) {
    const content = relation.isOutside ? undefined : relation.parts[pathOf(relation.target)];
    const isMedia = content && /\/(image|media|video|audio)$/.test(relation.type);
    const key = `${relation.type} ${isMedia ? this.#fingerprint(content) : relation.target}`;
    const number = this.#numbers.get(key) ?? this.#known.push(relation) - 1;
    this.#numbers.set(key, number);
    return number;
  }

  #fingerprint(bytes: Uint8Array) {
    let print = this.#fingerprints.get(bytes);
    if (!print) {
      let hash = 0x811c9dc5;
      for (const byte of bytes) hash = Math.imul(hash ^ byte, 0x01000193);
      print = `${bytes.length} ${hash}`;
      this.#fingerprints.set(bytes, print);
    }
    return print;
  }
}

const emptyRelations =
  '<?xml version="1.0" encoding="UTF-8" standalone="yes"?><Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"></Relationships>';

/** Adds relations to those that a part has. */
export function listRelations(parts: Parts, part: string, added: string) {
  const path = relationsPath(part);
  const list = parts[path] ? strFromU8(parts[path]) : emptyRelations;
  parts[path] = strToU8(
    list.replace(/<\/Relationships>|(?<=<Relationships[^>]*)\/>/, (end) =>
      end === '/>' ? `>${added}</Relationships>` : added + end
    )
  );
}

const pathOf = (target: string) => resolveTarget('word/document.xml', target);

function readRelations(parts: Parts, part: string) {
  const path = relationsPath(part);
  const list = parts[path] ? strFromU8(parts[path]) : '';
  const read = (text: string, name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(text)?.[1] ?? '';
  return new Map(
    Array.from(list.matchAll(/<Relationship\b[^>]*>/g), ([text]) => [
      read(text, 'Id'),
      {
        type: read(text, 'Type'),
        target: read(text, 'Target'),
        isOutside: read(text, 'TargetMode') === 'External',
        parts
      }
    ])
  );
}

/** Brings the part along that the relation leads to, with its type and its own relations. */
function addRelation(id: string, { type, target, isOutside, parts }: Relation, original: Parts) {
  let name = target;
  const path = pathOf(target);
  if (!isOutside && parts[path]) {
    for (let copy = 2; original[pathOf(name)]; copy++) name = target.replace(/(\.\w+)$/, `-${copy}$1`);
    original[pathOf(name)] = parts[path];
    const itsRelations = parts[relationsPath(path)];
    if (itsRelations) original[relationsPath(pathOf(name))] = itsRelations;
    addContentType(pathOf(name), path, parts, original);
  }
  return `<Relationship Id="${id}" Type="${type}" Target="${name}"${isOutside ? ' TargetMode="External"' : ''}/>`;
}

const typesPath = '[Content_Types].xml';

function addContentType(name: string, source: string, parts: Parts, original: Parts) {
  const [given, types] = [parts, original].map((version) => strFromU8(version[typesPath]!)) as [
    string,
    string
  ];
  const extension = name.slice(name.lastIndexOf('.') + 1);
  const typeIn = (entry: string) =>
    /ContentType="([^"]+)"/.exec(new RegExp(`<${entry}[^>]*>`, 'i').exec(given)?.[0] ?? '')?.[1];
  const own = typeIn(`Override[^>]*PartName="/${source}"`);
  const usual = typeIn(`Default[^>]*Extension="${extension}"`);
  const isKnown = new RegExp(`<Default[^>]*Extension="${extension}"`, 'i').test(types);
  const entry = own
    ? `<Override PartName="/${name}" ContentType="${own}"/>`
    : usual && !isKnown
      ? `<Default Extension="${extension}" ContentType="${usual}"/>`
      : '';
  original[typesPath] = strToU8(types.replace('</Types>', `${entry}</Types>`));
}
