import { v7 as newId } from 'uuid';
import type { Database } from '../core/database.ts';

const notes = [
  {
    title: 'Šifra za kapiju magacina',
    text: 'Menja se prvog u mesecu. Novu daje Nikola.',
    color: 'orange',
    hoursAgo: 3
  },
  {
    title: 'Voćar Oplenac',
    text: 'Fakturu traže i u PDF-u, na adresu iz adresara. Plaćaju petkom.',
    color: 'blue',
    hoursAgo: 26
  },
  {
    title: 'Za sajam u oktobru',
    text: 'Katalog na engleskom\nVizitkarte za Jelenu\nRezervisati štand do 1. septembra',
    color: 'green',
    hoursAgo: 120
  },
  {
    title: 'Štampač u kancelariji 2',
    text: 'Toner 2420, serviser 011 555 0144.',
    color: 'gray',
    hoursAgo: 400
  }
];

export function addSampleNotes(db: Database, companyId: string, authorId: string, now: string) {
  for (const { hoursAgo, ...note } of notes) {
    const at = new Date(Date.parse(now) - hoursAgo * 3_600_000).toISOString();
    const record = {
      id: newId(),
      company_id: companyId,
      author_id: authorId,
      created_at: at,
      updated_at: at
    };
    db.insert('notes', { ...record, ...note });
  }
}
