import type { Language } from '#contract/shapes.ts';

/** In years, for ever, or until something has happened. */
export type Retention = number | 'for ever' | { until: string };

type Group = { name: string; isSystem?: true; types: [name: string, retention: Retention][] };

/**
 * What a Serbian company files, and how long the law has it keep each kind: the laws on accounting, value
 * added tax, tax procedure, labour records and archives. Every company can change all but the system group.
 */
export const defaultDocumentGroups: Group[] = [
  {
    name: 'SEF',
    isSystem: true,
    types: [
      ['Izlazne elektronske fakture', 10],
      ['Ulazne elektronske fakture', 10]
    ]
  },
  {
    name: 'Osnivanje i upravljanje',
    types: [
      ['Osnivački akti i statut', 'for ever'],
      ['Rešenja o registraciji', 'for ever'],
      ['Odluke i zapisnici organa društva', 'for ever'],
      ['Pravilnici i drugi opšti akti', 'for ever'],
      ['Punomoćja', { until: 'Opoziv punomoćja' }]
    ]
  },
  {
    name: 'Nabavka i prodaja',
    types: [
      ['Izlazne fakture', 10],
      ['Ulazne fakture', 10],
      ['Ugovori sa kupcima i dobavljačima', 10],
      ['Otpremnice i prijemnice', 5],
      ['Ponude i predračuni', 2],
      ['Reklamacije kupaca', 2]
    ]
  },
  {
    name: 'Računovodstvo',
    types: [
      ['Finansijski izveštaji', 20],
      ['Dnevnik i glavna knjiga', 10],
      ['Pomoćne knjige', 5],
      ['Računovodstvene isprave', 5],
      ['Izvodi i nalozi za plaćanje', 5],
      ['Popisne liste', 5],
      ['Kontrolni blokovi i pomoćni obrasci', 2]
    ]
  },
  {
    name: 'Porezi',
    types: [
      ['Evidencije i prijave PDV-a', 10],
      ['Ostale poreske prijave', 10],
      ['Rešenja i zapisnici poreske uprave', 10]
    ]
  },
  {
    name: 'Zaposleni',
    types: [
      ['Ugovori o radu i aneksi', 'for ever'],
      ['Dosijei zaposlenih', 'for ever'],
      ['Isplatne liste i evidencije zarada', 'for ever'],
      ['Prijave i odjave osiguranja', 'for ever'],
      ['Evidencije prisustva i odmora', 5],
      ['Putni nalozi', 5]
    ]
  },
  {
    name: 'Imovina i osiguranje',
    types: [
      ['Vlasništvo nad nepokretnostima', 'for ever'],
      ['Projekti i građevinske dozvole', 'for ever'],
      ['Dokumentacija opreme i vozila', { until: 'Otuđenje ili rashod sredstva' }],
      ['Polise osiguranja', 5]
    ]
  },
  {
    name: 'Pravni poslovi i prepiska',
    types: [
      ['Sudski i upravni predmeti', 10],
      ['Delovodnik i arhivska knjiga', 'for ever'],
      ['Poslovna prepiska', 5]
    ]
  }
];

/** What only some companies file. It can be taken over later, group by group. */
export const furtherDocumentGroups: Group[] = [
  {
    name: 'Bezbednost i zdravlje na radu',
    types: [
      ['Akt o proceni rizika', 'for ever'],
      ['Evidencije o povredama na radu', 'for ever'],
      ['Obuke zaposlenih', 5],
      ['Pregledi i ispitivanja opreme', { until: 'Otuđenje ili rashod opreme' }]
    ]
  },
  {
    name: 'Gradnja',
    types: [
      ['Građevinski dnevnici i knjige', 'for ever'],
      ['Zapisnici o primopredaji radova', 10],
      ['Privremene i okončane situacije', 10],
      ['Atesti ugrađenog materijala', 10]
    ]
  },
  {
    name: 'Prevoz',
    types: [
      ['Tovarni listovi', 5],
      ['Zapisi tahografa', 2],
      ['Licence i dozvole za prevoz', { until: 'Istek ili zamena dozvole' }]
    ]
  },
  {
    name: 'Ugostiteljstvo',
    types: [
      ['Evidencije o bezbednosti hrane', 2],
      ['Knjige šanka', 5],
      ['Evidencije gostiju', 2]
    ]
  },
  {
    name: 'Proizvodnja',
    types: [
      ['Radni nalozi', 5],
      ['Kontrola kvaliteta', 5],
      ['Tehnička dokumentacija proizvoda', { until: 'Deset godina po prestanku proizvodnje' }]
    ]
  }
];

/** What companies in the Union start with, in their own language. The periods are those of Slovenian law. */
export const unionDocumentTypes: [names: Record<Language, string>, retention: Retention][] = [
  [{ sr: 'Fakture', en: 'Invoices', de: 'Rechnungen', sl: 'Računi' }, 10],
  [{ sr: 'Knjigovodstvene isprave', en: 'Vouchers', de: 'Buchungsbelege', sl: 'Knjigovodske listine' }, 10],
  [
    {
      sr: 'Dnevnik i glavna knjiga',
      en: 'Journal and general ledger',
      de: 'Journal und Hauptbuch',
      sl: 'Dnevnik in glavna knjiga'
    },
    10
  ],
  [
    { sr: 'Godišnji izveštaji', en: 'Annual reports', de: 'Jahresabschlüsse', sl: 'Letna poročila' },
    'for ever'
  ],
  [{ sr: 'Ugovori', en: 'Contracts', de: 'Verträge', sl: 'Pogodbe' }, 10],
  [{ sr: 'Obračuni zarada', en: 'Payroll', de: 'Lohnabrechnungen', sl: 'Obračuni plač' }, 'for ever'],
  [
    {
      sr: 'Kadrovska dokumentacija',
      en: 'Personnel files',
      de: 'Personalakten',
      sl: 'Kadrovska dokumentacija'
    },
    'for ever'
  ],
  [{ sr: 'Prepiska', en: 'Correspondence', de: 'Schriftverkehr', sl: 'Dopisi' }, 5]
];

export const unionGroupName: Record<Language, string> = {
  sr: 'Poslovna dokumentacija',
  en: 'Business records',
  de: 'Geschäftsunterlagen',
  sl: 'Poslovna dokumentacija'
};
