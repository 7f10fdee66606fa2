import { v7 as newId } from 'uuid';
import type { Sellable } from '#contract/sellables.ts';
import type { Database } from '../core/database.ts';

type Article = [
  sifra: string,
  name: string,
  jm: string,
  price: number,
  type?: Sellable['type'],
  tax?: string
];

/** What the sample companies sell, by their tax numbers. */
const catalogues: Record<string, Article[]> = {
  '108734526': [
    ['HP-60', 'Hidraulična presa HP 60', 'H87', 985_000],
    ['MON-01', 'Montaža i puštanje u rad', 'H87', 120_000, 'usluga'],
    ['UL-20', 'Ulje za hidrauliku, 20 l', 'H87', 12_500, 'materijal'],
    ['PZ-16', 'Zupčasta pumpa PZ 16', 'H87', 48_600],
    ['CR-12', 'Crevo visokog pritiska 1/2"', 'MTR', 2_150, 'materijal'],
    ['SER-12', 'Godišnji servis prese', 'H87', 64_000, 'usluga']
  ],
  '100948572': [
    ['CP-4043', 'Čelični profil 40×40×3, 6 m', 'H87', 2_150],
    ['LT-2', 'Toplovaljani lim, 2 mm', 'KGM', 118.4],
    ['ZK-01', 'Zavarena konstrukcija po meri', 'KGM', 385],
    ['LS-01', 'Sečenje laserom', 'MIN', 95, 'usluga']
  ],
  '104882311': [
    ['RV-200', 'Rashladna vitrina RV 200', 'H87', 214_900],
    ['KJ-05', 'Kondenzaciona jedinica 5 kW', 'H87', 168_300],
    ['SH-01', 'Servis rashladne opreme', 'HUR', 4_200, 'usluga']
  ],
  '107215942': [
    ['JA-1', 'Jabuka ajdared, I klasa', 'KGM', 62.5, 'proizvod', '10'],
    ['SJ-1', 'Sok od jabuke, 1 l', 'H87', 145, 'proizvod', '10'],
    ['KR-1', 'Kruška vilijamovka', 'KGM', 118, 'proizvod', '10']
  ],
  '101936422': [
    ['CE-25', 'Cement 42,5, vreća 25 kg', 'H87', 620],
    ['BO-19', 'Opekarski blok 19 cm', 'H87', 86.7],
    ['PS-04', 'Pesak 0–4 mm', 'TNE', 1_480]
  ],
  '112083640': [
    ['PR-01', 'Prevoz robe po kilometru', 'KMT', 165, 'usluga'],
    ['UI-01', 'Utovar i istovar', 'HUR', 3_200, 'usluga']
  ],
  '103726490': [
    ['KU-403', 'Kartonska kutija 40×30×30', 'H87', 78.3],
    ['SF-50', 'Streč folija, 50 cm', 'H87', 690],
    ['TR-48', 'Samolepljiva traka, 48 mm', 'H87', 112]
  ],
  '106612036': [
    ['KB-54', 'Kabl NYY-J 5×4', 'MTR', 412.5],
    ['RO-24', 'Razvodni ormar, 24 mesta', 'H87', 9_870],
    ['IS-01', 'Ispitivanje instalacije', 'HUR', 3_900, 'usluga']
  ],
  '111234580': [
    ['KNJ-12', 'Stručni priručnik za montažu', 'H87', 1_200, 'proizvod', '10'],
    ['PA-4', 'Papir A4, 500 listova', 'H87', 540]
  ],
  '105550122': [
    ['DČ-24', 'Čamova daska, 24 mm', 'MTQ', 34_500],
    ['PAL-1', 'Drvena paleta', 'H87', 1_450]
  ],
  '109871239': [
    ['PK-01', 'Vođenje poslovnih knjiga', 'MON', 28_000, 'usluga'],
    ['ZR-01', 'Izrada završnog računa', 'H87', 45_000, 'usluga']
  ],
  SI81234567: [
    ['DV-32', 'Dvižna miza DM 32', 'kos', 1_840],
    ['ŽE-10', 'Žerjav 10 t, najem', 'dan', 690, 'usluga'],
    ['VR-08', 'Jeklena vrv, 8 mm', 'm', 4.35]
  ]
};

/** Answers each company's articles, for its invoices. */
export function addSampleSellables(db: Database) {
  const companies = db.all<{ id: string; pib: string; region: string; default_currency: string }>(
    'SELECT id, pib, region, default_currency FROM companies'
  );
  for (const { id: companyId, pib, region, default_currency: currency } of companies) {
    for (const [sifra, name, jm, price, type = 'proizvod', tax = region === 'rs' ? '20' : '22'] of catalogues[
      pib
    ] ?? []) {
      db.insert('sellables', {
        id: newId(),
        company_id: companyId,
        name,
        sifra,
        type,
        jm,
        jm_price: price,
        currency,
        tax_category: region === 'rs' ? `S${tax}` : 'S',
        tax,
        stock_quantity: type === 'proizvod' && price < 10_000 ? (sifra.length * 37) % 240 : null
      });
    }
  }
}
