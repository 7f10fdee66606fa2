import type { Region } from '#contract/shapes.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';

export type Account = [number: string, name: string];

/** An official chart of accounts, as far as received invoices reach into it. */
type Chart = {
  expenses: Record<ExpenseCategory, Account>;
  otherServices: Account;
  advances: Account;
  /** At the usual rate, and at the others. */
  taxOfInvoices: [Account, Account];
  taxOfAdvances: [Account, Account];
  suppliers: Account;
  foreignSuppliers: Account;
};

const serbian: Chart = {
  expenses: {
    goods: ['132', 'Roba u prometu na veliko'],
    materials: ['101', 'Materijal'],
    equipment: ['023', 'Postrojenja i oprema'],
    maintenance: ['532', 'Troškovi usluga održavanja'],
    transport: ['531', 'Troškovi transportnih usluga'],
    telecom: ['531', 'Troškovi transportnih usluga'],
    fuel: ['513', 'Troškovi goriva i energije'],
    utilities: ['513', 'Troškovi goriva i energije'],
    rent: ['533', 'Troškovi zakupnina'],
    office: ['512', 'Troškovi ostalog materijala'],
    professional_services: ['550', 'Troškovi neproizvodnih usluga'],
    marketing: ['535', 'Troškovi reklame i propagande']
  },
  otherServices: ['539', 'Troškovi ostalih usluga'],
  advances: ['150', 'Plaćeni avansi'],
  taxOfInvoices: [
    ['270', 'PDV u primljenim fakturama po opštoj stopi'],
    ['271', 'PDV u primljenim fakturama po posebnoj stopi']
  ],
  taxOfAdvances: [
    ['272', 'PDV u datim avansima po opštoj stopi'],
    ['273', 'PDV u datim avansima po posebnoj stopi']
  ],
  suppliers: ['435', 'Dobavljači u zemlji'],
  foreignSuppliers: ['436', 'Dobavljači u inostranstvu']
};

const inputTax: Account = ['160', 'Terjatve za odbitni DDV'];
const slovenian: Chart = {
  expenses: {
    goods: ['660', 'Blago v skladišču'],
    materials: ['310', 'Surovine in material v skladišču'],
    equipment: ['040', 'Oprema in nadomestni deli'],
    maintenance: ['412', 'Stroški storitev v zvezi z vzdrževanjem'],
    transport: ['411', 'Stroški transportnih storitev'],
    telecom: ['411', 'Stroški transportnih storitev'],
    fuel: ['402', 'Stroški energije'],
    utilities: ['402', 'Stroški energije'],
    rent: ['413', 'Najemnine'],
    office: ['406', 'Stroški pisarniškega materiala in strokovne literature'],
    professional_services: ['416', 'Stroški intelektualnih in osebnih storitev'],
    marketing: ['417', 'Stroški sejmov, reklame in reprezentance']
  },
  otherServices: ['419', 'Stroški drugih storitev'],
  advances: ['132', 'Kratkoročni predujmi, dani za zaloge in storitve'],
  taxOfInvoices: [inputTax, inputTax],
  taxOfAdvances: [inputTax, inputTax],
  suppliers: ['220', 'Kratkoročne obveznosti do dobaviteljev v državi'],
  foreignSuppliers: ['221', 'Kratkoročne obveznosti do dobaviteljev v tujini']
};

export const charts: Record<Region, Chart> = { rs: serbian, eu: slovenian };
