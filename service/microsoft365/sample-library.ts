/*
 * Offers a Library without any call to Microsoft, from files that are described right here. The
 * drives are trees of nested objects, whose leaves make a file when they are called. find walks a
 * tree by the path that serves as id; items lists what it finds there, and open hands out the
 * bytes. An id from items can therefore go straight back into items or open. Nothing is ever
 * written, so the trees stay as they are.
 */
import { notFound } from '../core/refusal.ts';
import { mimeTypeOf } from '../drive/mime-types.ts';
import { sheetFile, textFile, wordFile, type SampleFile } from '../drive/sample-files.ts';
import type { Library } from './library.ts';

/**
 * An object is a folder, a function is a file. The code tells them apart by typeof alone. No name
 * may contain a slash, because find splits the path there.
 */
type Folder = { [name: string]: Folder | (() => SampleFile) };
/**
 * Its id must differ from those of all other drives, also across sites, since find searches them
 * together and takes the first match.
 */
type Drive = { id: string; name: string; driveType: string; files: Folder };

/** What stands in for Microsoft on this machine: the account's own files, and two sites of the company. */
const ownDrives: Drive[] = [
  {
    id: 'sample-onedrive',
    name: 'OneDrive',
    driveType: 'business',
    files: {
      Ponude: {
        'Gradnja Vidić': {
          'Ponuda 2026-118.docx': () =>
            wordFile([
              'Ponuda 2026-118',
              'Za: Gradnja Vidić d.o.o.',
              'Isporuka i ugradnja cirkulacionih pumpi za tri stambena objekta.',
              'Rok isporuke je 21 dan od potvrde ponude.'
            ]),
          'Merenje na objektu.txt': () =>
            textFile(
              'Podrum B, priključak DN50, pritisak u mreži 4,2 bara. Pristup kolima samo do 10 časova.'
            )
        },
        'Cenovnik ventila 2026.xlsx': () =>
          sheetFile([
            ['Artikal', 'Cena bez PDV-a', 'Na stanju'],
            ['Kuglasti ventil 1/2"', 640, 310],
            ['Kuglasti ventil 1"', 1180, 145],
            ['Nepovratni ventil DN50', 4350, 28]
          ])
      },
      'Zapisnik sa sastanka 12. marta.docx': () =>
        wordFile([
          'Zapisnik sa sastanka 12. marta',
          'Novi raspored isporuka važi od ponedeljka.',
          'Popis magacina u Zemunu završava se do kraja meseca.'
        ])
    }
  }
];
const sites: { id: string; name: string; web_url: string; drives: Drive[] }[] = [
  {
    id: 'sample-site-sales',
    name: 'Prodaja',
    web_url: 'https://savaoprema.sharepoint.example/sites/prodaja',
    drives: [
      {
        id: 'sample-sales',
        name: 'Dokumenti',
        driveType: 'documentLibrary',
        files: {
          Ugovori: {
            'Okvirni ugovor Metalac Vršac.docx': () =>
              wordFile([
                'Okvirni ugovor',
                'Između Sava Oprema d.o.o. i Metalac Vršac d.o.o.',
                'Ugovor važi godinu dana i produžava se ako ga nijedna strana ne otkaže.'
              ])
          },
          'Plan prodaje 2026.xlsx': () =>
            sheetFile([
              ['Kvartal', 'Plan (RSD)'],
              ['Q1', 8400000],
              ['Q2', 9100000],
              ['Q3', 9600000],
              ['Q4', 11200000]
            ])
        }
      }
    ]
  },
  {
    id: 'sample-site-warehouse',
    name: 'Magacin',
    web_url: 'https://savaoprema.sharepoint.example/sites/magacin',
    drives: [{ id: 'sample-warehouse', name: 'Uputstva', driveType: 'documentLibrary', files: {} }]
  }
];

/**
 * One fixed time for every entry, so that lists look the same on each run.
 */
const updatedAt = '2026-03-12T09:20:00.000Z';

/** The path is the id of whatever lies there. */
function find(driveId: string, id: string | undefined) {
  // A drive of a site is found without naming the site.
  const drive = [...ownDrives, ...sites.flatMap((site) => site.drives)].find((known) => known.id === driveId);
  let found: Folder | (() => SampleFile) | undefined = drive?.files;
  // "Ponude/Cenovnik ventila 2026.xlsx" goes from the root to the folder Ponude and then to the
  // file. Without an id the root itself is the result. A step into a file, or past a missing name,
  // gives undefined and stays so to the end.
  for (const name of id ? id.split('/') : []) found = typeof found === 'object' ? found[name] : undefined;
  // An unknown drive ends here too. An empty folder doesn't, as an empty object counts as true.
  if (!found) throw notFound('This place on OneDrive or SharePoint');
  return found;
}

/**
 * Leaves out the files, which are no part of what a caller gets to see.
 */
const describe = ({ id, name, driveType }: Drive) => ({ id, name, driveType });

export const sampleLibrary: Library = {
  // An unknown site has an empty list of drives and is no error.
  drives: (siteId) =>
    Promise.resolve(
      (siteId ? (sites.find(({ id }) => id === siteId)?.drives ?? []) : ownDrives).map(describe)
    ),
  // An empty text is part of every name, so it brings all sites.
  sites: (text) =>
    Promise.resolve(
      sites
        .filter(({ name }) => name.toLowerCase().includes(text.toLowerCase()))
        .map(({ id, name, web_url }) => ({ id, name, web_url }))
    ),
  // The third argument of Library, for the next page, isn't taken: everything comes at once, and
  // next is null.
  items: async (driveId, folderId) => {
    const folder = find(driveId, folderId);
    if (typeof folder === 'function') throw notFound('This folder');
    // A file is built here only to learn its length; a folder has size 0. The id is the path so
    // far with the name behind it.
    const items = Object.entries(folder).map(([name, content]) => ({
      id: folderId ? `${folderId}/${name}` : name,
      name,
      is_folder: typeof content === 'object',
      size: typeof content === 'function' ? content().bytes.length : 0,
      updated_at: updatedAt
    }));
    return Promise.resolve({ items, next: null });
  },
  open: async (driveId, fileId) => {
    const file = find(driveId, fileId);
    if (typeof file !== 'function') throw notFound('This file');
    // Built once, so that the size and what read gives belong to the same bytes.
    const { bytes } = file();
    // The last part of the path is the name, and its ending decides the type.
    const name = fileId.split('/').at(-1)!;
    return Promise.resolve({
      name,
      type: mimeTypeOf(name),
      size: bytes.length,
      read: () => Promise.resolve(bytes)
    });
  }
};
