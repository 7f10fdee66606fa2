import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFHexString,
  PDFRawStream,
  PDFStream,
  PDFString,
  type PDFDocument
} from '@cantoo/pdf-lib';
import { namedPlaces } from './destinations.ts';
import { formOf, named, nameIn, textIn } from './pdf-objects.ts';

const word = /[\p{L}\p{N}]+/gu;

/**
 * Blackens what a text repeats of the removed ones: names, numbers, any two words in a row, and a word that was removed
 * alone. Others say nothing by themselves, and without them half of a contract's headings would be gone.
 */
function censorOf(removed: string[], fewestLetters = 1) {
  const telling = new Set<string>();
  const join = (words: (string | undefined)[]) => words.join(' ').toLowerCase();
  const tell = (...words: string[]) => {
    if (words.join('').length >= fewestLetters) telling.add(join(words));
  };
  for (const text of removed) {
    const words = text.match(word) ?? [];
    words.forEach((own, at) => {
      if (words.length === 1 || /^(?=.*[\p{Lu}\p{N}]).{3,}/u.test(own)) tell(own);
      if (at > 0) tell(words[at - 1]!, own);
    });
  }
  return (text: string) => {
    const words = text.match(word) ?? [];
    const isTold = (...places: number[]) => telling.has(join(places.map((place) => words[place])));
    let at = -1;
    const marked = text.replace(word, (own) => {
      at += 1;
      return isTold(at) || isTold(at - 1, at) || isTold(at, at + 1) ? '█' : own;
    });
    return marked.replace(/█([^\p{L}\p{N}]*█)+/gu, '█');
  };
}

/** Strings by which programs find things, and the values of fields, which stand on the page. */
const untouched = new Set(
  'CA CharSet CheckSum D DA Dest DigestValue DS FontFamily ID Lang NM Ordering Registry RV V'.split(' ')
);

/** What was removed from a document's pages, to be found in all else that its file holds. */
export class RemovedTexts {
  readonly #censorTitle: (text: string) => string;
  readonly #censor: (text: string) => string;
  #renamed = 0;

  constructor(texts: string[]) {
    this.#censorTitle = censorOf(texts);
    // A digit that was removed alone stands in most scripts and dates.
    this.#censor = censorOf(texts, 3);
  }

  isIn(text: string) {
    const plain = withoutCodes(text);
    return this.#censor(plain) !== plain;
  }

  isToldBy = (dictionary: PDFDict) =>
    dictionary.keys().some((key) => textsIn(dictionary, key.decodeText()).some((text) => this.isIn(text)));

  /** Takes them out of titles, comments, names, scripts, links and metadata. Attached files stay as they are. */
  forgetIn(document: PDFDocument) {
    const { context, catalog } = document;
    const facts = context.lookup(context.trailerInfo.Info);
    if (facts instanceof PDFDict) {
      for (const key of facts.keys()) blacken(facts, key.decodeText(), this.#censorTitle);
    }
    const form = formOf(catalog);
    // The form a second time, with all its texts.
    if (form && textsIn(form, 'XFA').some((text) => this.isIn(text))) form.delete(named('XFA'));
    this.#forgetPlaces(document);
    for (const dictionary of dictionariesIn(document)) {
      if (!dictionary.has(named('EF'))) this.#forgetIn(dictionary);
    }
  }

  /** Links to a place whose name tells something lead there by themselves, as then do all others. */
  #forgetPlaces(document: PDFDocument) {
    const places = namedPlaces(document);
    if (![...places.keys()].some((name) => this.isIn(name))) return;
    for (const dictionary of dictionariesIn(document)) {
      for (const key of ['D', 'Dest']) {
        const place = places.get(textIn(dictionary, key) || nameIn(dictionary, key));
        if (place) dictionary.set(named(key), place instanceof PDFDict ? place.lookup(named('D'))! : place);
      }
    }
    document.catalog.delete(named('Dests'));
    document.catalog.lookupMaybe(named('Names'), PDFDict)?.delete(named('Dests'));
  }

  #forgetIn(dictionary: PDFDict) {
    // What other programs keep for themselves, and pictures of the pages as they were.
    for (const key of ['PieceInfo', 'Thumb']) dictionary.delete(named(key));
    // Titles and comments once more, with their format. Metadata may have pictures of the pages, too.
    for (const key of ['Metadata', 'RC']) {
      const isTold = (text: string) => this.isIn(text) || text.includes('GImg:image');
      if (textsIn(dictionary, key).some(isTold)) dictionary.delete(named(key));
    }
    for (const key of ['JS', 'URI']) {
      if (textsIn(dictionary, key).some((text) => this.isIn(text)))
        dictionary.set(named(key), PDFString.of(''));
    }
    blacken(dictionary, 'Title', this.#censorTitle);
    const isTyped = nameIn(dictionary, 'Subtype') === 'FreeText';
    for (const key of dictionary.keys().map((name) => name.decodeText())) {
      if (untouched.has(key) || (isTyped && key === 'Contents')) continue;
      const isField = key === 'T' && ['', 'Widget'].includes(nameIn(dictionary, 'Subtype'));
      // Two fields of one name would be one.
      blacken(dictionary, key, (text) => {
        const censored = this.#censor(text);
        return isField && censored !== text ? `${censored} ${++this.#renamed}` : censored;
      });
    }
    this.#forgetOptions(dictionary);
  }

  /** What a list offers, but for what is chosen. */
  #forgetOptions(dictionary: PDFDict) {
    const options = dictionary.lookup(named('Opt'));
    if (!(options instanceof PDFArray)) return;
    const chosen = textsIn(dictionary, 'V');
    const clean = (list: PDFArray) => {
      list.asArray().forEach((_, at) => {
        const option = list.lookup(at);
        if (option instanceof PDFArray) clean(option);
        if (!(option instanceof PDFString || option instanceof PDFHexString)) return;
        const text = option.decodeText();
        if (!chosen.includes(text) && this.#censor(text) !== text)
          list.set(at, PDFHexString.fromText(this.#censor(text)));
      });
    };
    clean(options);
  }
}

function blacken(dictionary: PDFDict, key: string, censor: (text: string) => string) {
  const text = textIn(dictionary, key);
  const censored = censor(text);
  if (censored !== text) dictionary.set(named(key), PDFHexString.fromText(censored));
}

/** Long texts are kept as streams, and a form's XML in many parts. */
function textsIn(dictionary: PDFDict, key: string): string[] {
  const value = dictionary.lookup(named(key));
  const parts = value instanceof PDFArray ? value.asArray().map((_, at) => value.lookup(at)) : [value];
  return [
    textIn(dictionary, key),
    ...parts.flatMap((part) =>
      part instanceof PDFRawStream ? [readText(decodePDFRawStream(part).decode())] : []
    )
  ];
}

const readText = (bytes: Uint8Array) =>
  new TextDecoder(bytes[0] === 0xfe && bytes[1] === 0xff ? 'utf-16be' : 'utf-8').decode(bytes);

/** Scripts, XML and links may write letters as numbers. */
const withoutCodes = (text: string) =>
  text
    .replace(/\\u([\da-f]{4})|&#x([\da-f]{1,5});/gi, (_, script: string, xml: string) =>
      String.fromCodePoint(parseInt(script ?? xml, 16))
    )
    .replace(/&#(\d{1,6});/g, (_, code: string) => String.fromCodePoint(Number(code)))
    .replace(/(%[\da-f]{2})+/gi, (codes) =>
      new TextDecoder().decode(Uint8Array.from(codes.slice(1).split('%'), (code) => parseInt(code, 16)))
    );

export function* dictionariesIn({ context }: PDFDocument) {
  const open = context.enumerateIndirectObjects().map(([, object]) => object);
  for (let object = open.pop(); object; object = open.pop()) {
    if (object instanceof PDFArray) for (const item of object.asArray()) open.push(item);
    const dictionary = object instanceof PDFStream ? object.dict : object;
    if (!(dictionary instanceof PDFDict)) continue;
    yield dictionary;
    for (const item of dictionary.values()) open.push(item);
  }
}
