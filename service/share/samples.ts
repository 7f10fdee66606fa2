import { strToU8, zipSync } from 'fflate';
import { v7 as newId } from 'uuid';
import type { User } from '../core/access.ts';
import { dayLength } from '../core/days.ts';
import type { Service } from '../core/service.ts';
import { writeLog } from '../drive/log.ts';
import { findNode, visitOf } from '../drive/nodes.ts';
import { pdfFile, wordFile } from '../drive/sample-files.ts';
import { keepText } from '../drive/texts.ts';
import { insertNode, placeOf } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { addReceived } from './receiving.ts';

const receipt = {
  seller: 'Knjižara Čigra',
  issued_at: '2026-03-18T10:42:00',
  total: 1890,
  currency: 'RSD',
  items: [
    { name: 'Registrator A4', quantity: 3, price: 450, total: 1350 },
    { name: 'Papir za štampu', quantity: 1, price: 540, total: 540 }
  ]
};

/** Links of every kind, documents that others have sent, and folders in which two companies work. */
export async function addSampleShares({ db, files }: Service, now: string) {
  await files.storeDuring(async (store) => {
    const make = async (
      name: string,
      mimeType: string,
      file: { bytes: Uint8Array } | Promise<{ bytes: Uint8Array }>
    ) => {
      const { bytes } = await file;
      return { name, mime_type: mimeType, ...(await store(bytes)) };
    };
    const pdf = (name: string, lines: string[]) =>
      make(`${name}.pdf`, 'application/pdf', pdfFile([name, ...lines]));
    const offer = await pdf('Ponuda 44-26', [
      'Prodavac: Vršac Metal d.o.o.',
      'Ventili DN50, 40 kom',
      'Ukupno: 212.400,00 RSD'
    ]);
    const certificate = await pdf('Sertifikat o kvalitetu', [
      'Vršac Metal d.o.o.',
      'Serija 2026-03, ispitano na 16 bara.'
    ]);
    const catalogue = await pdf('Katalog rashladne opreme', [
      'Panonija Hlad d.o.o.',
      'Vitrine, komore i agregati za 2026.'
    ]);
    const backup = await make('Rezervna kopija.zip', 'application/zip', {
      bytes: zipSync({
        'Spisak.txt': strToU8('Ugovori: 2\nRačuni: 2'),
        'Napomena.txt': strToU8('Kopija je potpuna.')
      })
    });
    const receiptText = await make('Fiskalni račun.json', 'application/json', {
      bytes: strToU8(JSON.stringify(receipt))
    });
    const drawing = wordFile(['Crteži ventila', 'DN50, DN65 i DN80, mere u milimetrima.']);
    const drawingFile = await store(drawing.bytes);

    db.transaction(() => {
      const at = (daysAgo: number) => new Date(Date.parse(now) - daysAgo * dayLength).toISOString();
      const company = (name: string) =>
        db.one<{ id: string }>("SELECT id FROM companies WHERE name LIKE :name || '%'", { name })!.id;
      const person = (username: string) =>
        db.one<User>('SELECT * FROM users WHERE username = :username', { username })!;
      const [sava, vrsac] = [company('Sava Oprema'), company('Vršac Metal')];
      const [milica, petar, jelena] = [person('milica.saric'), person('petar.ilic'), person('vrsac.prodaja')];
      const node = (name: string) =>
        db.one<{ id: number }>('SELECT id FROM drive_nodes WHERE name = :name ORDER BY id LIMIT 1', { name })!
          .id;

      const addLink = (
        publicId: string,
        name: string,
        kind: string,
        sent: (typeof offer)[],
        more: object = {}
      ) => {
        const id = newId();
        db.insert('share_links', {
          id,
          public_id: publicId,
          company_id: sava,
          kind,
          name,
          allow_download: true,
          watermark: false,
          is_handmade: 1,
          created_by: milica.id,
          created_at: at(2),
          expires_at: at(-28),
          ...more
        });
        for (const [place, file] of sent.entries())
          db.insert('share_link_files', { id: newId(), link_id: id, place, ...file });
        return id;
      };
      const link = addLink('sample-cenovnik-2026', 'Cenovnik 2026.xlsx', 'file', [], {
        node_id: node('Cenovnik 2026.xlsx'),
        message: 'Cene važe do kraja meseca.'
      });
      db.insert('share_deliveries', {
        link_id: link,
        name: 'Voćar Oplenac',
        email: 'nabavka@vocaroplenac.example',
        sent_at: at(2)
      });
      addLink('sample-pregled-dokumenata', 'Dokumenti za mart', 'digest', [offer, certificate]);
      addLink('sample-rezervna-kopija', 'Rezervna kopija', 'backup', [backup], {
        details: JSON.stringify({ backup_meta: { total_files: 2, total_bytes: backup.size } })
      });
      addLink('sample-fiskalni-racun', 'Fiskalni račun', 'fiscal_receipt', [receiptText], {
        details: JSON.stringify({ fiscal_receipt: receipt })
      });

      const arrivals = [
        { file: catalogue, from: company('Panonija Hlad'), by: null, message: '', daysAgo: 9, isSeen: true },
        {
          file: certificate,
          from: vrsac,
          by: petar,
          message: 'Uz poslednju isporuku.',
          daysAgo: 4,
          isSeen: true
        },
        {
          file: offer,
          from: vrsac,
          by: jelena,
          message: 'Cena važi deset dana.',
          daysAgo: 0.3,
          isSeen: false
        }
      ];
      for (const { file, from, by, message, daysAgo, isSeen } of arrivals) {
        const id = newId();
        addReceived(db, {
          id,
          company_id: sava,
          source_company_id: from,
          shared_by: by?.id ?? null,
          link_id: null,
          message,
          shared_at: at(daysAgo),
          ...file,
          type: 'file',
          can_save: 1,
          can_store_copy: 1,
          is_generated: 0,
          saved_node_id: null
        });
        if (isSeen) db.insert('received_seen', { user_id: milica.id, received_id: id });
      }

      shareFolders();

      function shareFolders() {
        const addFolder = (companyId: string, user: User, name: string) => {
          const visit = visitOf({ db, caller: { kind: 'person', user, sessionId: '' }, now: at(14) });
          const root = listWorkspaces(db, companyId).find((workspace) => !workspace.is_system)!.root_id;
          return { visit, id: insertNode(visit, placeOf(findNode(visit, root)), { name }) };
        };
        const share = (nodeId: number, companyId: string, recipient: User, sharedBy: User, mask: number) => {
          const id = newId();
          const times = { created_at: at(10), updated_at: at(10) };
          const people = { recipient_id: recipient.id, shared_by: sharedBy.id };
          db.insert('drive_folder_shares', {
            id,
            node_id: nodeId,
            company_id: companyId,
            mask,
            ...people,
            ...times
          });
          return id;
        };
        const mount = (shareId: string, companyId: string, user: User, name: string) => {
          const { visit, id } = addFolder(companyId, user, name);
          visit.db.run('UPDATE drive_nodes SET share_id = :shareId WHERE id = :id', { shareId, id });
        };
        const drawings = addFolder(vrsac, petar, 'Crteži ventila');
        const name = 'Mere ventila.docx';
        const id = insertNode(
          drawings.visit,
          placeOf(findNode(drawings.visit, drawings.id)),
          { name, mime_type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document' },
          drawingFile
        );
        keepText(db, { id, name }, { status: 'ready', text: drawing.text });
        mount(share(drawings.id, sava, milica, petar, 3), sava, milica, 'Crteži ventila');
        writeLog(drawings.visit, findNode(drawings.visit, id), { action: 'uploaded', isFile: true });
        share(addFolder(vrsac, petar, 'Probe i merenja').id, sava, milica, petar, 1);
        mount(
          share(node('Zajednički projekti'), vrsac, petar, milica, 7),
          vrsac,
          petar,
          'Zajednički projekti'
        );
      }
    });
  });
}
