import { v7 as newId } from 'uuid';
import type { Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';

const columns = [
  ['Novi', 'blue'],
  ['Pozvani', 'orange'],
  ['Isprobavaju', 'teal'],
  ['Ponuda', 'red'],
  ['Kupci', 'green']
] as const;

type Sample = {
  column: (typeof columns)[number][0];
  title: string;
  lead?: { company?: string; email?: string; phone?: string; pib?: string };
  notes?: string[];
};
/** Without a lead, the card follows the company of this name. */
const cards: Sample[] = [
  { column: 'Novi', title: 'Ribarstvo Tisa', lead: { phone: '024 555 118' } },
  {
    ...{ column: 'Novi', title: 'Stolarija Hrast', lead: { email: 'stolarija@hrast.example' } },
    notes: ['Javili se preko sajta, zanima ih arhiva.']
  },
  { column: 'Novi', title: 'Pivara Topčider', lead: { company: 'Topčider 1872 d.o.o.', pib: '110284417' } },
  {
    ...{ column: 'Pozvani', title: 'Mlekara Sjenica', lead: { phone: '020 555 310' } },
    notes: ['Zvati posle 15. u mesecu.', 'Traže otpremnice sa vagom.']
  },
  { column: 'Isprobavaju', title: 'Vršac Metal', notes: ['Uvoze artikle, pomoći oko jedinica mere.'] },
  { column: 'Kupci', title: 'Sava Oprema' },
  { column: 'Kupci', title: 'Triglav Oprema' }
];

export function addSampleBoard(db: Database, now: string) {
  const boardId = newId();
  db.insert('sales_boards', { id: boardId, name: 'Zima 2027.', created_at: now });
  const ids = new Map<string, string>();
  for (const [place, [name, color]] of columns.entries()) {
    const id = newId();
    ids.set(name, id);
    db.insert('sales_columns', { id, board_id: boardId, name, color, place });
  }
  for (const [place, { column, title, lead, notes = [] }] of cards.entries()) {
    const company = lead
      ? undefined
      : db.one<{ id: string; name: string }>(
          "SELECT id, name FROM companies WHERE name LIKE :title || '%' LIMIT 1",
          { title }
        );
    const id = newId();
    db.insert('sales_cards', {
      ...{ id, column_id: ids.get(column), place, title: company?.name ?? title, subject_type: 'company' },
      ...{ linked_company_id: company?.id, lead_company_name: lead?.company ?? '' },
      ...{ lead_email: lead?.email ?? '', lead_phone: lead?.phone ?? '', lead_pib: lead?.pib ?? '' }
    });
    for (const [age, text] of notes.entries()) {
      const at = new Date(Date.parse(now) - (age + 1) * 2 * dayLength).toISOString();
      const note = { id: newId(), card_id: id, text, author_name: 'Vesna Operator', created_at: at };
      db.insert('sales_notes', note);
    }
  }
}
