/*
 * Builds a sample archive for one company: archived PDFs of this year and the last, some of them
 * signed, storage places, documents without a file, and three archive books, two of them locked.
 * The PDFs are made, signed and stored first, because that has to be awaited, and all rows are
 * then written in one transaction. Inside it, documents and places come before the books, and the
 * books are filled before their years are locked. The company's document types and the user looked
 * up here must exist already.
 */
import { join } from 'node:path';
import { v7 as newId } from 'uuid';
import type { EntryForm } from '#contract/archive-books.ts';
import type { User } from '../core/access.ts';
import { dayLength, dayOf } from '../core/days.ts';
import type { Service } from '../core/service.ts';
import { pdfFile } from '../drive/sample-files.ts';
import { keepText } from '../drive/texts.ts';
import { factsOf, signSample } from '../signing/sample-signature.ts';
import { issueSampleCertificate, prepareTestCertificates } from '../signing/test-certificates.ts';
import { addDocument } from './documents.ts';
import { searchTextOf, takeNumber } from './books/entries.ts';
import { syncBook } from './books/sync.ts';

/** Name, type, day of the year, and how many days the signature lasts from now. */
const archived: [name: string, type: string, day: string, signedFor?: number][] = [
  ['Odluka o raspodeli dobiti', 'Odluke i zapisnici organa društva', '05-28', 700],
  ['Zapisnik sa sednice skupštine', 'Odluke i zapisnici organa društva', '06-30', 700],
  ['Aneks za lokal 2', 'Ugovori sa kupcima i dobavljačima', '03-02', 12],
  ['Okvirni sporazum o ventilima', 'Ugovori sa kupcima i dobavljačima', '04-11', 400],
  ['Izvod 74, Savska banka', 'Izvodi i nalozi za plaćanje', '04-14'],
  ['Izvod 101, Savska banka', 'Izvodi i nalozi za plaćanje', '06-02'],
  ['Izvod 118, Savska banka', 'Izvodi i nalozi za plaćanje', '06-25'],
  ['PDV prijava za mart', 'Evidencije i prijave PDV-a', '04-15', -20],
  ['Polisa osiguranja opreme', 'Polise osiguranja', '02-01', 250],
  ['Popis opreme', 'Popisne liste', '01-15']
];

/**
 * The papers below refer to these places and their units by position, so a new one belongs at the
 * end.
 */
const places = [
  {
    name: 'Kancelarija',
    address: 'Savski nasip 7, Beograd',
    units: ['Orman 1, polica 1', 'Orman 1, polica 2']
  },
  { name: 'Podrum', address: 'Bulevar 12, Beograd', units: ['Orman 2', 'Orman 3', 'Kutija 9'] },
  { name: 'Magacin Zemun', address: 'Cara Dušana 214, Zemun', units: [] }
];

/**
 * The last two numbers are positions: the first in `places`, the second among the units of that
 * place. So 1 and 2 stand for 'Kutija 9' in 'Podrum'.
 */
type Paper = [content: string, type: string, quantity: number, unit: string, place: number, storage: number];
const onPaper: Paper[] = [
  ['Ugovori o radu i aneksi', 'Ugovori o radu i aneksi', 1, 'fascikla', 0, 1],
  ['Putni nalozi', 'Putni nalozi', 3, 'fascikla', 1, 0],
  ['Ponude i predračuni', 'Ponude i predračuni', 5, 'fascikla', 1, 2],
  ['Servisni nalozi', 'Reklamacije kupaca', 1, 'registrator', 1, 1],
  ['Dokumentacija viljuškara', 'Dokumentacija opreme i vozila', 2, 'registrator', 1, 0]
];

/** This year's book in work, last year's handed over, and an old one whose material may go. */
export async function addSampleArchive(service: Service, companyId: string, now: string) {
  const { db, files } = service;
  const year = Number(now.slice(0, 4));
  const certificates = join(service.dataFolder, 'certificates');
  // This has to be finished before certificates for single signers are issued from the same
  // folder.
  await prepareTestCertificates(certificates);
  await files.storeDuring(async (store) => {
    // Makes the files of one year in the order of `archived`. The transaction later finds each of
    // them by its index, so none may be left out here, not even a paper whose day is still to
    // come.
    const archivedIn = (of: number) =>
      archived.map(async ([name, , , signedFor]) => {
        const { bytes, text } = await pdfFile([name, `${of}.`, 'Sava Oprema d.o.o.']);
        // Without a number of days the paper stays unsigned, and 0 would count as none as well.
        if (!signedFor) return { ...(await store(bytes)), text, certificate: '' };
        const signer = await issueSampleCertificate(certificates, {
          name: 'Milica Šarić',
          organisation: 'Sava Oprema d.o.o.',
          validFrom: -400,
          validTo: signedFor
        });
        // The signing is set 60 days back. That lies between the start of the certificates, 400
        // days ago, and the earliest end, 20 days ago, so even the one that has run out was valid
        // when it signed.
        const signed = await signSample(bytes, signer, new Date(Date.parse(now) - 60 * dayLength));
        return { ...(await store(signed)), text, certificate: factsOf(signer.certificate).SerialNumber };
      });
    // Index 0 holds this year's files and index 1 last year's, which is what `past` counts below.
    // Promise.all keeps the order whichever file is done first.
    const contents = await Promise.all([year, year - 1].map((of) => Promise.all(archivedIn(of))));
    db.transaction(() => {
      const user = db.one<User>(
        "SELECT id, username, email, first_name, last_name, type FROM users WHERE username = 'milica.saric'"
      )!;
      const types = db.all<{ id: string; name: string; saving_duration: number }>(
        `SELECT types.* FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
         WHERE company_id = :companyId ORDER BY types.id`,
        { companyId }
      );
      // The names in the lists above must match the company's types to the letter. An unknown one
      // gives undefined here and throws where its id is read.
      const typeOf = (name: string) => types.find((type) => type.name === name)!;
      const call = {
        db,
        now,
        caller: { kind: 'person', user, sessionId: '' } as const,
        company: { id: companyId, region: 'rs' } as const
      };
      // If now is 2026-03-10, 12 gives 2026-03-22 and -20 gives 2026-02-18, a signature that is no
      // longer valid.
      const until = (days: number) =>
        new Date(Date.parse(now) + days * 86_400_000).toISOString().slice(0, 10);
      // Last year is written before this one.
      for (const past of [1, 0]) {
        for (const [index, [name, typeName, day, signedFor]] of archived.entries()) {
          const date = `${year - past}-${day}`;
          // Nothing is archived ahead of its day. On 2026-04-14 the bank statement of 04-14 is
          // added, while the tax return of 04-15 is passed over for this year and present for the
          // last.
          if (date > now.slice(0, 10)) continue;
          const type = typeOf(typeName);
          const { text, certificate, ...content } = contents[past]![index]!;
          const { node_id: nodeId } = addDocument(
            call,
            { name: `${name}.pdf`, type: 'application/pdf', ...content },
            {
              name,
              type_id: type.id,
              date,
              status: 'archived',
              ...(signedFor && { signed: true, certificate, valid_until: until(signedFor) })
            }
          );
          // The text is the one that went into making the PDF, so it can be kept as ready without
          // reading the file again.
          keepText(db, { id: Number(nodeId), name }, { status: 'ready', text });
        }
      }

      for (const place of places) {
        const id = newId();
        db.insert('storage_locations', {
          id,
          company_id: companyId,
          name: place.name,
          address: place.address
        });
        for (const name of place.units) db.insert('storage_units', { id: newId(), location_id: id, name });
      }
      // The unit comes from the loop above, which therefore has to run first.
      const shelf = db.one<{ id: string }>("SELECT id FROM storage_units WHERE name = 'Orman 1, polica 1'")!;
      for (const name of ['Punomoćje za banku', 'Punomoćje za carinu']) {
        const fields = { name, type_id: typeOf('Punomoćja').id, date: `${year}-01-01` };
        // No file is handed over, so these two have only a place on the shelf, given as
        // storage_id.
        addDocument(call, undefined, { ...fields, status: 'archived', storage_id: shelf.id });
      }

      const addBook = (of: number) => {
        const id = newId();
        db.insert('archive_books', {
          id,
          company_id: companyId,
          year: of,
          name: `Arhivska knjiga ${of}`,
          document_types: JSON.stringify(types.map((type) => type.id)),
          created_at: now
        });
        // The row of the book must be there before it is synchronised by its id. The entries for
        // papers follow afterwards, each with a number taken for this book.
        syncBook(db, id);
        for (const [content, typeName, quantity, unit, place, storage] of onPaper) {
          const type = db.one<Record<string, string | number>>(
            'SELECT * FROM document_subgroups WHERE id = :id',
            { id: typeOf(typeName).id }
          )!;
          // The day of entry is 20 December of the book's year or today, whichever is earlier. On
          // 2026-03-10 the book of 2025 gets 2025-12-20 and that of 2026 gets 2026-03-10. Sorting
          // finds the earlier one because such days order as text.
          const entry = {
            datum_upisa: [`${of}-12-20`, dayOf(now)].sort()[0]!,
            godina_nastanka: of,
            sadrzaj: content,
            sadrzaj_id: String(type.id),
            klasifikaciona_oznaka: String(type.klasifikaciona_oznaka),
            rok_cuvanja: Number(type.saving_duration),
            rok_cuvanja_tip: type.rok_cuvanja_tip as EntryForm['rok_cuvanja_tip'],
            rok_cuvanja_uslov: String(type.rok_cuvanja_uslov),
            broj_saglasnosti: '86/2024',
            kolicina: quantity,
            kolicina_jedinica: unit,
            elektronski: 0 as const,
            extension: '',
            velicina: 0,
            adresa: places[place]!.address,
            lokacija: places[place]!.name,
            skladiste: places[place]!.units[storage] ?? '',
            napomena: ''
          };
          // The search text is made from the same entry that is inserted, so the two agree.
          db.insert('archive_entries', {
            id: newId(),
            book_id: id,
            redni_broj: takeNumber(db, id),
            ...entry,
            search_text: searchTextOf(entry)
          });
        }
      };
      // The time is 22 April of the following year unless that is still to come. On 2026-03-10 the
      // year 2020 gets its day in April 2021, and 2025 gets the present moment.
      const lock = (of: number) =>
        db.insert('archive_year_locks', {
          id: newId(),
          company_id: companyId,
          year: of,
          // In January last year's book was handed over just now.
          locked_at: [`${of + 1}-04-22T09:30:00.000Z`, now].sort()[0]!,
          locked_by: user.id
        });
      // In 2026 these are the books of 2020, 2025 and 2026. Locking waits until all three are
      // filled, so that no entry is written into a locked year, and the current year stays open.
      for (const bookYear of [year - 6, year - 1, year]) addBook(bookYear);
      for (const bookYear of [year - 6, year - 1]) lock(bookYear);
    });
  });
}
