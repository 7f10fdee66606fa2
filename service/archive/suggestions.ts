import { suggestDocumentType, suggestNodeType, type TypeSuggestion } from '#contract/archive.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { inThreads } from '../core/workers.ts';
import { kindOf, kindWords, readFacts } from '../drive/facts.ts';
import { findNode, visitOf } from '../drive/nodes.ts';
import { wordsOf } from '../drive/vocabulary.ts';
import { stemsOf } from '../drive/words.ts';
import type * as reading from './beginnings.ts';
import './tables.ts';

const { readBeginning } = inThreads<typeof reading>(new URL('./beginnings.ts', import.meta.url), {
  forCaller: true
});

/** What a document is says its beginning; the rest only mentions other things. */
const beginning = 600;
const longestText = 20_000;
const largestRead = 60 * 1024 * 1024;

handleSlowly(suggestDocumentType, async ({ db, service, company, body, uploads: [file], emit }) => {
  let { text = '' } = body;
  if (!text && file && file.size <= largestRead) {
    const read = await readBeginning(async () => ({
      file: await service.files.bytes(file.hash),
      name: file.name,
      length: longestText
    }));
    text = read.text;
    emit('pages.recognised', { companyId: company.id, pages: read.scans });
  }
  return suggestType(db, company.id, { name: body.name, text });
});

handle(suggestNodeType, (call) => {
  const { db, company, params } = call;
  const { row } = findNode(visitOf(call), params.nodeId);
  const read = db.one<{ text: string }>('SELECT text FROM drive_texts WHERE node_id = :id', { id: row.id });
  if (!read || row.document_id) return { confidence: 0 };
  return suggestType(db, company.id, { name: row.name, text: read.text });
});

type Type = { type_id: string; type: string; group_id: string; group: string };

/** How much a word or a kind says about a document, by where it stands. */
const weights = {
  name: 0.75,
  beginning: 0.6,
  text: 0.2,
  kindInName: 0.6,
  kindInText: 0.45,
  direction: 0.5,
  likelyDirection: 0.3
};

const leastSure = 70;

/**
 * Which of the company's types a document belongs to: by the words of the types' names, and by what it calls itself.
 * Sure is only what stands clear of the next best.
 */
export function suggestType(
  db: Database,
  companyId: string,
  { name, text }: { name: string; text: string }
): TypeSuggestion {
  const types = db.all<Type>(
    `SELECT types.id AS type_id, types.name AS type, group_id, document_groups.name AS "group"
     FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
     WHERE company_id = :companyId AND NOT is_system ORDER BY document_groups.id, types.id`,
    { companyId }
  );
  const read = text.slice(0, longestText);
  const places = [
    { weight: weights.name, stems: stemsIn(name) },
    { weight: weights.beginning, stems: stemsIn(read.slice(0, beginning)) },
    { weight: weights.text, stems: stemsIn(read) }
  ];
  const { doc_type: kind, ...facts } = readFacts(name, read);
  const isInName = kindOf(name, '') === kind;
  const wordsOfKind = kindWords.find(([known]) => known === kind)?.[1];
  const direction = wordsOfDirection(db, companyId, { ...facts, text: read });

  const named = types.map((type) => ({ type, phrases: phrasesOf(type.type) }));
  const uses = new Map<string, number>();
  for (const { phrases } of named)
    for (const word of new Set(phrases.flat())) uses.set(word, (uses.get(word) ?? 0) + 1);

  const ranked = named
    .map(({ type, phrases }) => {
      const words = phrases.flat().join(' ');
      const hits = phrases.flatMap((phrase) => {
        const found = phrase.map((word) => places.find(({ stems }) => isAmong(stems, word))?.weight ?? 0);
        // "Uprava" alone is no "poreska uprava".
        const share = found.filter(Boolean).length / phrase.length;
        // "Evidencije" stands in the names of many types, and tells none of them from the others.
        return found.map((weight, place) => (share * weight) / Math.sqrt(uses.get(phrase[place]!)!));
      });
      const isOfKind = wordsOfKind?.test(words);
      if (isOfKind) hits.push(isInName ? weights.kindInName : weights.kindInText);
      if (hits.some(Boolean) && direction?.words.test(words)) hits.push(direction.weight);
      return { type, isOfKind, score: 1 - hits.reduce((doubt, hit) => doubt * (1 - hit), 1) };
    })
    .sort((one, other) => other.score - one.score);

  const [best, next] = ranked;
  if (!best || best.score < 0.35) return { confidence: 0 };
  const lead = best.score - (next?.score ?? 0);
  const found = Math.round(100 * best.score * Math.min(1, 0.6 + 2 * lead));
  // A lease that speaks of insurance is no policy.
  const isOfOtherKind = !best.isOfKind && ranked.some(({ isOfKind }) => isOfKind);
  const confidence = isOfOtherKind ? Math.min(found, leastSure - 1) : found;
  return confidence >= leastSure ? { sure: best.type, confidence } : { maybe: best.type, confidence };
}

/** Any contract can have an annex. */
const empty = new Set(
  'ostali ostale ostala drugi druge druga opsti opsta pomocni aneks aneksi anekse'.split(' ')
);
/** The telling words of a name, together what belongs together: "Rešenja" and "zapisnici poreske uprave". */
const phrasesOf = (name: string) =>
  name
    .split(/,| (?:i|ili|in|ali|and|or|und|oder) /i)
    .map((phrase) => wordsOf(phrase).filter((word) => word.length > 2 && !empty.has(word)))
    .filter((words) => words.length > 0);

const stemsIn = (text: string) =>
  new Set(
    wordsOf(text)
      // "Radi" only means "in order to", and has nothing to do with "rad".
      .filter((word) => word !== 'radi')
      // "Nalog" has no ending, and "građevinskoj" another one than a name in a list has.
      .flatMap((word) => [word, ...stemsOf(word.replace(/(?<=...)oj$/, 'a'))])
  );

function isAmong(stems: Set<string>, word: string) {
  const own = stemsOf(word);
  if (own.some((stem) => stems.has(stem))) return true;
  // "Popis" is near enough to "popisna".
  return own[0].length > 5 && stems.has(own[0].slice(0, -1));
}

type Sale = Pick<ReturnType<typeof readFacts>, 'seller_tax_id' | 'vendor' | 'amount'>;

/** Invoices of the company's own go out; all others have come in. */
function wordsOfDirection(
  db: Database,
  companyId: string,
  { seller_tax_id: taxId, vendor, amount, text }: Sale & { text: string }
) {
  const own = db.one<{ pib: string; name: string }>('SELECT pib, name FROM companies WHERE id = :companyId', {
    companyId
  })!;
  const [ownName = ''] = wordsOf(own.name);
  const isToldWho = Boolean(taxId || vendor);
  // What a company sends bears its name, but so does much that it gets.
  const isNamed = () => text.includes(own.pib) || wordsOf(text).some((word) => word === ownName);
  if (!isToldWho && (!text.trim() || isNamed())) return;
  const isOwn = taxId ? taxId === own.pib : wordsOf(vendor)[0] === ownName;
  return {
    words: isOwn ? /\b(izlazn|izdat|outgoing|ausgang|izdan)/ : /\b(ulazn|primljen|incoming|eingang|prejet)/,
    weight: isToldWho || amount ? weights.direction : weights.likelyDirection
  };
}
