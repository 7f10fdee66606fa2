/*
 * Fills a company's list of waiting documents with sample scans. Each becomes a PDF that is stored
 * first, then a document without a type in status 'review', and its text is kept as ready at once.
 * The user looked up here and the company have to exist before.
 */
import type { User } from '../../core/access.ts';
import { dayLength, dayOf } from '../../core/days.ts';
import type { Service } from '../../core/service.ts';
import { pdfFile } from '../../drive/sample-files.ts';
import { keepText } from '../../drive/texts.ts';
import { addDocument } from '../documents.ts';

/**
 * Turns 2026-02-03 into 03.02.2026. with the dot at the end.
 */
const serbianDay = (day: string) => `${day.split('-').reverse().join('.')}.`;

/** What a scanner brought in during the last days: its name, how long ago it was written, and its first lines. */
const scanned: [name: string, daysAgo: number, lines: string[]][] = [
  ['Izvod 142, Savska banka', 3, ['Izvod broj 142', 'Savska banka a.d. Beograd']],
  [
    'Ugovor o održavanju klima uređaja',
    12,
    ['Ugovor o održavanju klima uređaja', 'Izvođač: Panonija Hlad d.o.o.', 'Naručilac: Sava Oprema d.o.o.']
  ],
  ['Rešenje o porezu na imovinu', 20, ['Rešenje o utvrđivanju poreza na imovinu', 'Poreska uprava']],
  ['skan-0412', 5, ['Potvrda o prijemu', 'Primljeno u dobrom stanju.']]
];

/** Archived as files alone, so that somebody still has to confirm their types. */
export async function addSampleReviews({ db, files }: Service, companyId: string, now: string) {
  const user = db.one<User>(
    "SELECT id, username, email, first_name, last_name, type FROM users WHERE username = 'nikola.djukic'"
  )!;
  const call = {
    db,
    now,
    caller: { kind: 'person', user, sessionId: '' } as const,
    company: { id: companyId, region: 'rs' } as const
  };
  await files.storeDuring(async (store) => {
    for (const [name, daysAgo, lines] of scanned) {
      // If now is 2026-03-10, a paper of 12 days ago says 2026-02-26. The document itself gets
      // today's date, so the older day stands only in its text.
      const written = dayOf(new Date(Date.parse(now) - daysAgo * dayLength).toISOString());
      const { bytes, text } = await pdfFile([...lines, `Datum: ${serbianDay(written)}`]);
      const content = await store(bytes);
      // Making and storing the PDF is awaited before this, because the callback of the transaction
      // runs without waiting. Document and text are written together.
      db.transaction(() => {
        const { node_id: nodeId } = addDocument(
          call,
          { name: `${name}.pdf`, type: 'application/pdf', ...content },
          { name, type_id: null, date: dayOf(now), status: 'review' }
        );
        keepText(db, { id: Number(nodeId), name }, { status: 'ready', text });
      });
    }
  });
}
