import { v7 as newId } from 'uuid';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import type { StoreFile } from '../core/files.ts';
import type { Service } from '../core/service.ts';
import { mimeTypeOf } from './mime-types.ts';
import { findNode, readRow, visitOf } from './nodes.ts';
import { writeLog } from './log.ts';
import { pdfFile, pictureFile, sheetFile, textFile, wordFile, type SampleFile } from './sample-files.ts';
import { addPing } from './ping-handlers.ts';
import { keepText } from './texts.ts';
import { addVersion, insertNode, placeOf, trashNode, type Content } from './tree.ts';
import { addWorkspace, findArchiveDrive, listWorkspaces } from './workspaces.ts';

const prices = (factor: number) =>
  sheetFile([
    ['Artikal', 'Jedinica', 'Cena bez PDV-a'],
    ['Pumpa SP-40', 'kom', Math.round(48_900 * factor)],
    ['Ventil DN50', 'kom', Math.round(6_250 * factor)],
    ['Zaptivni set', 'set', Math.round(1_480 * factor)]
  ]);

/** What lies in the first company's drives: a folder's name with its content, a file's with what is in it. */
type Tree = {
  [name: string]: Tree | { file: SampleFile | Promise<SampleFile>; by?: 'nikola'; daysAgo: number };
};

/** "05.03.2026.", so many days before today. */
const dated = (daysAgo: number) =>
  dayOf(new Date(Date.now() - daysAgo * dayLength).toISOString())
    .split('-')
    .reverse()
    .join('.') + '.';

const documents = (): Tree => ({
  Ugovori: {
    'Ugovor o zakupu magacina.docx': {
      daysAgo: 96,
      file: wordFile([
        'Ugovor o zakupu magacina',
        'Broj: UZ-14/2026',
        `Datum: ${dated(96)}`,
        'Zakupodavac: Građa Timok d.o.o.',
        'Zakupac: Sava Oprema d.o.o.',
        'Mesečna zakupnina iznosi ukupno 186.000,00 RSD i plaća se do petog u mesecu.',
        `Ugovor važi do: ${dated(-700)}`,
        'Otkazni rok je tri meseca. Zakupac održava vrata, rampu i rasvetu.'
      ])
    },
    'Ugovor o isporuci - Voćar Oplenac.pdf': {
      daysAgo: 40,
      file: pdfFile([
        'Ugovor o isporuci pumpi',
        'Broj: UI-31/2026',
        `Datum: ${dated(40)}`,
        'Prodavac: Sava Oprema d.o.o.',
        'Kupac: Voćar Oplenac d.o.o.',
        'Isporuka: 12 pumpi SP-40 u tri dela, poslednji u roku od tri meseca.',
        'Vrednost ugovora: 586.800,00 RSD',
        'Garancija 24 meseca. Za kašnjenje duže od 15 dana kupac ima pravo na popust od 3 %.'
      ])
    }
  },
  'Računi dobavljača': {
    'Račun 2026-118 Dunav Elektro.pdf': {
      daysAgo: 12,
      by: 'nikola',
      file: pdfFile([
        'Račun 2026-118',
        'Prodavac: Dunav Elektro d.o.o.',
        'Kupac: Sava Oprema d.o.o.',
        `Datum izdavanja: ${dated(12)}`,
        `Rok plaćanja: ${dated(-18)}`,
        'Elektromotor 5,5 kW, 2 kom',
        'Ukupno za uplatu: 164.400,00 RSD'
      ])
    },
    'Račun 77-26 Šumadija Transport.pdf': {
      daysAgo: 25,
      by: 'nikola',
      file: pdfFile([
        'Račun 77-26',
        'Prodavac: Šumadija Transport d.o.o.',
        'Kupac: Sava Oprema d.o.o.',
        `Datum izdavanja: ${dated(25)}`,
        `Rok plaćanja: ${dated(10)}`,
        'Prevoz opreme Beograd – Topola, dve ture',
        'Ukupno za uplatu: 42.960,00 RSD'
      ])
    }
  },
  Izveštaji: {
    'Prodaja po mesecima.xlsx': {
      daysAgo: 6,
      file: sheetFile([
        ['Mesec', 'Prodaja', 'Nabavka'],
        ['Januar', 1_840_000, 1_120_000],
        ['Februar', 2_215_000, 1_304_000],
        ['Mart', 2_630_000, 1_690_000]
      ])
    },
    'Popis opreme.csv': {
      daysAgo: 33,
      by: 'nikola',
      file: textFile(
        'Inventarski broj;Naziv;Mesto\n0012;Viljuškar;Hala 2\n0015;Kompresor;Radionica\n0021;Vaga;Magacin'
      )
    }
  },
  Fotografije: {
    'Hala 2 ujutru.png': { daysAgo: 18, file: pictureFile('#bae6fd', '#cbd5e1') },
    'Hala 2 uveče.png': { daysAgo: 18, file: pictureFile('#312e81', '#94a3b8') }
  },
  'Zajednički projekti': {
    'Rokovi - postrojenje Vršac.docx': {
      daysAgo: 9,
      file: wordFile([
        'Rokovi za postrojenje u Vršcu',
        'Temelji su gotovi za deset dana, montaža pumpi počinje nedelju dana posle toga.',
        'Probni rad traje pet dana. Zapisnik potpisuju obe firme.'
      ])
    }
  },
  'Cenovnik 2026.xlsx': { daysAgo: 60, file: prices(1) },
  'Uputstvo za prijem robe.txt': {
    daysAgo: 71,
    by: 'nikola',
    file: textFile(
      'Prijem robe\n\n1. Uporediti otpremnicu sa porudžbinom.\n2. Oštećenu robu slikati pre istovara.\n3. Količine upisati istog dana.'
    )
  },
  'Cenovnik 2024.xlsx': { daysAgo: 400, file: prices(0.86) }
});

const management = (): Tree => ({
  Sastanci: {
    'Zapisnik o prodaji.docx': {
      daysAgo: 15,
      file: wordFile([
        'Zapisnik sa sastanka',
        `Datum: ${dated(15)}`,
        'Odlučeno je da se otvori prodaja u Sloveniji.',
        'Nikola do petka priprema spisak opreme za sajam.'
      ])
    }
  },
  'Plan zapošljavanja.docx': {
    daysAgo: 21,
    file: wordFile(['Plan zapošljavanja', 'Serviser od 1. maja, komercijalista za izvoz od 1. juna.'])
  }
});

const kept = (): Tree => ({
  'Završni račun 2025.pdf': {
    daysAgo: 50,
    file: pdfFile(['Završni račun za 2025. godinu', 'Sava Oprema d.o.o.', 'Ukupan prihod: 28.460.000,00 RSD'])
  }
});

const planned = (): Tree => ({
  'Predračun radova.txt': {
    daysAgo: 500,
    file: textFile('Radovi u Nišu, prva faza. Projekat je obustavljen.')
  }
});

/** Drives as a company has them after some months, with a colleague who may see less. */
export async function addSampleDrives({ db, files }: Service, now: string) {
  await files.storeDuring(async (store) => {
    const trees = await Promise.all(
      [documents(), management(), kept(), planned()].map((tree) => storeTree(store, tree))
    );
    const [first, second, third, fourth] = trees as [Stored[], Stored[], Stored[], Stored[]];
    const versions = await Promise.all([1.04, 1.07].map((factor) => storeFile(store, prices(factor))));
    db.transaction(() => {
      const people = { milica: findUser(db, 'milica.saric'), nikola: findUser(db, 'nikola.djukic') };
      const companyId = findCompany(db, 'Sava Oprema');
      const at = (daysAgo: number) => new Date(Date.parse(now) - daysAgo * dayLength).toISOString();
      const visit = (who: keyof typeof people, daysAgo: number) =>
        visitOf({ db, caller: { kind: 'person', user: people[who], sessionId: '' }, now: at(daysAgo) });

      const fill = (parentId: number, nodes: Stored[]) => {
        for (const { name, inside, file, by = 'milica', daysAgo } of nodes) {
          const call = visit(by, daysAgo);
          const folder = placeOf(findNode(visit('milica', daysAgo), parentId));
          const id = insertNode(call, folder, { name, mime_type: file ? mimeTypeOf(name) : '' }, file);
          writeLog(call, call.viewer.rightsOn(id)!, {
            action: file ? 'uploaded' : 'created',
            isFile: file !== undefined
          });
          if (file)
            keepText(db, { id, name }, { status: file.text ? 'ready' : 'unsupported', text: file.text });
          fill(id, inside);
        }
      };
      const find = (name: string) =>
        db.one<{ id: number }>('SELECT id FROM drive_nodes WHERE name = :name ORDER BY id LIMIT 1', { name })!
          .id;
      const grant = (nodeId: number, userId: string, mask: number) =>
        db.insert('drive_grants', {
          id: newId(),
          node_id: nodeId,
          user_id: userId,
          mask,
          with_children: true,
          created_at: now
        });

      fill(listWorkspaces(db, companyId)[0]!.root_id, first);
      const board = addWorkspace(
        db,
        { companyId, name: 'Uprava', appearance_icon: 'lucide:briefcase' },
        at(90)
      );
      fill(board.rootId, second);
      grant(find('Sastanci'), people.nikola.id, 1);
      fill(findArchiveDrive(db, { id: companyId }, at(120)).root_id, third);

      const old = addWorkspace(db, { companyId, name: 'Projekat Niš' }, at(520));
      fill(old.rootId, fourth);
      db.run('UPDATE drive_workspaces SET deleted_at = :at, deleted_by = :by WHERE id = :id', {
        id: old.id,
        at: at(30),
        by: people.milica.id
      });

      const priceList = find('Cenovnik 2026.xlsx');
      for (const [index, version] of versions.entries()) {
        addVersion(visit(index ? 'milica' : 'nikola', 30 - index * 22), readRow(db, priceList), version);
        keepText(db, { id: priceList, name: 'Cenovnik 2026.xlsx' }, { status: 'ready', text: version.text });
      }
      trashNode(visit('milica', 3), String(find('Cenovnik 2024.xlsx')));
      const ping = (name: string, from: User, to: User, message: string, daysAgo: number) => {
        addPing(visit('milica', daysAgo), findNode(visit('milica', daysAgo), find(name)), from, {
          user: to,
          message
        });
        db.run(
          `UPDATE notifications SET occurred_at = :at WHERE notification_type = 'document_ping' AND user_id = :id`,
          { id: to.id, at: at(daysAgo) }
        );
      };
      ping(
        'Račun 2026-118 Dunav Elektro.pdf',
        people.nikola,
        people.milica,
        'Može li ovo da se plati u petak?',
        0.1
      );
      ping('Ugovor o zakupu magacina.docx', people.milica, people.nikola, 'Pogledaj otkazni rok.', 1);
      for (const [index, name] of ['Prodaja po mesecima.xlsx', 'Ugovor o zakupu magacina.docx'].entries()) {
        const entry = { node_id: find(name), user_id: people.milica.id };
        db.insert('drive_recent', { ...entry, at: at(index + 0.5) });
        db.insert('drive_stars', entry);
      }
      db.insert('drive_google_connections', {
        id: newId(),
        company_id: companyId,
        google_email: 'sava.oprema.marketing@gmail.example'
      });

      const vrsac = listWorkspaces(db, findCompany(db, 'Vršac Metal'))[0]!;
      grant(vrsac.root_id, findUser(db, 'vrsac.prodaja').id, 7);
    });
  });
}

type Stored = {
  name: string;
  inside: Stored[];
  file?: Content & { text: string };
  by?: 'nikola';
  daysAgo: number;
};

const storeFile = async (store: StoreFile, file: SampleFile | Promise<SampleFile>) => {
  const { bytes, text } = await file;
  return { ...(await store(bytes)), text };
};

const isFile = (entry: Tree[string]): entry is Exclude<Tree[string], Tree> => 'daysAgo' in entry;

/** Folders are as old as the first file in them. */
async function storeTree(store: StoreFile, tree: Tree): Promise<Stored[]> {
  return Promise.all(
    Object.entries(tree).map(async ([name, entry]) => {
      if (isFile(entry)) return { ...entry, name, inside: [], file: await storeFile(store, entry.file) };
      const inside = await storeTree(store, entry);
      return { name, inside, daysAgo: Math.max(...inside.map(({ daysAgo }) => daysAgo)) };
    })
  );
}

const findUser = (db: Database, username: string) =>
  db.one<User>(
    'SELECT id, username, email, first_name, last_name, type FROM users WHERE username = :username',
    {
      username
    }
  )!;
const findCompany = (db: Database, name: string) =>
  db.one<{ id: string }>("SELECT id FROM companies WHERE name LIKE :name || '%'", { name })!.id;
