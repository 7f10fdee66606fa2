import { fork } from 'node:child_process';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { strToU8, zipSync } from 'fflate';
import type { DocumentGroup } from '#contract/archive-types.ts';
import type { DriveWorkspace } from '#contract/drive.ts';
import { scimPath } from '#contract/microsoft365.ts';
import { packParts } from '#documents/pack-parts.ts';
import { toWordText } from '#documents/word/word-text.ts';
import type { Database } from '#service/core/database.ts';
import { emit } from '#service/core/events.ts';
import { startJob } from '#service/core/jobs.ts';
import type { Service } from '#service/core/service.ts';
import { sheetFile } from '#service/drive/sample-files.ts';
import { readLater } from '#service/drive/texts.ts';
import { putMessage } from '#service/email/sample-server.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { fillArchive } from './archive.ts';
import { addFolder, fill } from './drive.ts';
import type { Figure } from './figure.ts';
import type { Flood } from './flood.ts';

/** Nobody notices a shorter pause. */
const limit = 200;

type Headers = Record<string, string>;
type Sent = { method?: string; headers?: Headers; body?: BodyInit };
/** Fails unless it is answered with this status, so that nothing is measured that wasn't done. */
type Send = (path: string, sent?: Sent, status?: number) => Promise<Response>;
type Bench = {
  service: Service;
  db: Database;
  companyId: string;
  /** By which the service knows that member. */
  headers: Headers;
  /** As a member of the company, who may do everything there. */
  send: Send;
  /** As nobody that the service knows. */
  sendAsStranger: Send;
};
/** What is done meanwhile, once all that it needs is there. */
type Case = (bench: Bench) => Promise<() => Promise<unknown>> | (() => Promise<unknown>);

const json = (body: unknown): Sent => ({
  method: 'POST',
  headers: { 'Content-Type': 'application/json' },
  body: JSON.stringify(body)
});
const many = (count: number, work: (number: number) => Promise<unknown>) =>
  Promise.all(Array.from({ length: count }, (_, number) => work(number)));
const formWith = (name: string, content: BlobPart) => {
  const form = new FormData();
  form.set('file', new File([content], name));
  return { method: 'POST', body: form };
};

/** Fails unless some of it is answered with this status: the rest may be too much for the service. */
async function flood({ port }: Service, path: string, sent: Omit<Flood, 'address'>, status: number) {
  const sender = fork(join(import.meta.dirname, 'flood.ts'), { silent: true });
  sender.stdin!.end(JSON.stringify({ address: `http://127.0.0.1:${port}/v1${path}`, ...sent }));
  const answered = await text(sender.stdout!);
  if (!(JSON.parse(answered) as number[]).includes(status)) throw new Error(`${path} answered ${answered}`);
}

async function findDrive(send: Send) {
  const drives = (await (await send('/drive/workspaces')).json()) as DriveWorkspace[];
  return drives.find((workspace) => !workspace.is_system)!;
}
const findSalesInbox = (db: Database) =>
  db.one<{ id: string }>("SELECT id FROM email_inboxes WHERE email = 'prodaja@savaoprema.rs'")!;

/** All that are due by now. */
async function allJobs({ db }: Service) {
  const due = "SELECT 1 FROM jobs WHERE status = 'running' OR status = 'queued' AND start_at <= :now";
  while (db.one(due, { now: new Date().toISOString() })) await pause(20);
}

const cases: Record<string, Case> = {
  'a stranger sends 10 MB of short names': ({ sendAsStranger }) => {
    const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
    const body = 'a&'.repeat(5e6);
    return () => sendAsStranger('/oauth/token', { method: 'POST', headers, body }, 413);
  },
  'eight strangers sign in with 10 MB of empty lists':
    ({ service }) =>
    () =>
      flood(service, '/user/login', { count: 8, headers: {}, body: '[],', times: 3e6 }, 413),
  'a directory names 550,000 addresses of one person': async ({ companyId, send }) => {
    const answer = await send(`/company/${companyId}/microsoft365/scim/token`, json({}));
    const { token } = (await answer.json()) as { token: string };
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/scim+json' };
    const found = await (await send(`${scimPath}/Users`, { headers })).json();
    const { id } = (found as { Resources: { id: string }[] }).Resources[0]!;
    const operation = { op: 'add', path: 'emails', value: Array(275_000).fill({}) };
    const body = JSON.stringify({ Operations: [operation, operation] });
    return () => send(`${scimPath}/Users/${id}`, { method: 'PATCH', headers, body }, 413);
  },
  'somebody sends a form with 100 fields of 1 MB': ({ send }) => {
    const form = new FormData();
    for (let field = 0; field < 100; field += 1) form.set(`field-${field}`, 'x'.repeat(1e6));
    return () => send('/office/signatures', { method: 'POST', body: form }, 413);
  },
  'somebody converts twelve large sheets': ({ send }) => {
    const sheet = sheetFile(Array(50_000).fill(['Cev', 1, 2, 3, 4, 5])).bytes as Uint8Array<ArrayBuffer>;
    return () => many(12, () => send('/office/convert/xlsx-to-sfjson', formWith('a.xlsx', sheet)));
  },
  'a long text becomes a PDF': ({ send }) => {
    const text = toWordText(packParts({ 'word/document.xml': new Uint8Array(450e6) }));
    return () => send('/office/convert/sfdt-to-pdf', formWith('a.sfdt', text), 422);
  },
  'a locked document lists 450 MB of nothing': ({ send }) => {
    const document = zipSync({
      mimetype: [strToU8('application/vnd.oasis.opendocument.text'), { level: 0 }],
      'META-INF/manifest.xml': [new Uint8Array(450e6), { level: 1 }]
    });
    return () => send('/office/convert/docx-to-pdf', formWith('a.odt', document), 422);
  },
  'an e-invoice with 60,000 lines is imported': ({ companyId, send }) => {
    const line = '<InvoiceLine><ID>1</ID><Item><Name>Cev</Name></Item></InvoiceLine>';
    const invoice = `<Invoice><ID>7</ID><IssueDate>2026-05-07</IssueDate>${line.repeat(60_000)}</Invoice>`;
    return () => send(`/company/${companyId}/invoices/import`, formWith('a.xml', invoice));
  },
  'an invoice of 1,000 lines is opened': async ({ db, companyId, send }) => {
    const row = { name: 'Cev', jm_price: 100, quantity: 2, jm: 'H87', tax_category: 'S20', tax: '20' };
    const partner = db.one<{ client_pib: string; client_firm_name: string }>(
      `SELECT client_pib, client_firm_name FROM invoices
       WHERE company_id = :companyId AND sales_type = 'sales' AND type = '380' AND e_invoice_id IS NOT NULL`,
      { companyId }
    );
    const day = new Date().toISOString().slice(0, 10);
    const invoice = {
      ...{ type: '380', invoice_date: day, promet_date: day, invoice_due_date: day, currency: 'RSD' },
      ...{ client_address: 'Žitna 1', client_city: 'Topola', client_zip: '34310', client_country: 'RS' },
      ...partner
    };
    const body = { operation_id: 'long', invoice, items: Array(1000).fill(row) };
    const { id } = (await (await send(`/company/${companyId}/invoices`, json(body))).json()) as {
      id: string;
    };
    return () => send(`/company/${companyId}/invoices/${id}/document`);
  },
  'a thick book in Cyrillic is read': async ({ service, send }) => {
    const { root_node_id: root } = await findDrive(send);
    const book = 'Уговор о закупу пословног простора, члан 12. '.repeat(45_000);
    return async () => {
      await send(`/drive/nodes/${root}/upload`, formWith('knjiga.txt', book));
      await allJobs(service);
    };
  },
  'a text of 50,000 different words is read': async ({ service, send }) => {
    const { root_node_id: root } = await findDrive(send);
    const letters = 'абвгдђежзијклљмнњопрст';
    const wordOf = (number: number) =>
      [...String(number)].map((digit, place) => letters[Number(digit) + place]).join('');
    const text = Array.from({ length: 50_000 }, (_, number) => `реч${wordOf(100_000 + number)}`).join(' ');
    return async () => {
      await send(`/drive/nodes/${root}/upload`, formWith('reci.txt', text));
      await allJobs(service);
    };
  },
  'a PDF of 59 MB is read': async ({ service, db, send }) => {
    const { root_node_id: root } = await findDrive(send);
    const file = formWith('plan.pdf', `%PDF-1.7\n%${'x'.repeat(59e6)}`);
    const answer = await (await send(`/drive/nodes/${root}/upload`, file)).json();
    const { node } = answer as { node: { id: string } };
    await allJobs(service);
    return () => {
      db.transaction(() => readLater(db, Number(node.id)));
      return allJobs(service);
    };
  },
  'a trash of 20,000 files is emptied': async ({ db, send }) => {
    const drive = await findDrive(send);
    const folder = addFolder(db, drive, 'Stare slike');
    fill(db, drive, folder, 0, 20_000);
    db.run(
      `UPDATE drive_nodes SET deleted_at = created_at, origin_id = parent_id,
         parent_id = (SELECT trash_id FROM drive_workspaces WHERE id = workspace_id) WHERE parent_id = :folder`,
      { folder }
    );
    return () => send('/drive/nodes/trash/empty', json({ workspace_id: drive.id }));
  },
  '5,000 files are packed': async ({ db, send }) => {
    const drive = await findDrive(send);
    const folder = addFolder(db, drive, 'Nove slike');
    fill(db, drive, folder, 0, 5000);
    const ids = db.all<{ id: number }>('SELECT id FROM drive_nodes WHERE parent_id = :folder', { folder });
    const body = json({ node_ids: ids.map(({ id }) => String(id)) });
    return async () => (await send('/drive/nodes/batch-download', body)).arrayBuffer();
  },
  'a mail brings an endless subject, an endless invitation and 20 MB': ({ service, db, send }) => {
    const address = 'prodaja@savaoprema.rs';
    const fileIn = (name: string, content: string) =>
      `--b\r\nContent-Type: ${name}\r\nContent-Transfer-Encoding: base64\r\n\r\n${btoa(content)}\r\n`;
    const event =
      'BEGIN:VEVENT\nDTSTART:20270105T100000Z\nRRULE:FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30\nEND:VEVENT';
    const letter =
      `Subject: =?${'a'.repeat(31_000)}\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n` +
      fileIn('text/calendar; name=nikad.ics', `BEGIN:VCALENDAR\n${event}\nEND:VCALENDAR`) +
      fileIn('image/jpeg; name=slika.jpg', 'x'.repeat(20e6));
    const findInvitation = () =>
      db.one<{ id: string }>("SELECT id FROM email_attachments WHERE filename = 'nikad.ics'");
    return async () => {
      await putMessage(service, address, Buffer.from(`${letter}--b--`), { folder: 'INBOX' });
      db.transaction(() => emit(db, 'email.sample-delivered', { address }));
      while (!findInvitation()) await pause(20);
      await send(`/email/attachments/${findInvitation()!.id}/invitation`);
      await allJobs(service);
    };
  },
  'a letter is sent whose frame names its logo 1,200 times': async ({ db, companyId, send }) => {
    db.insert('email_templates', {
      id: 'bench',
      company_id: companyId,
      name: 'Okvir',
      is_default: false,
      template_html: `${'<img {{LOGO_URL}}'.repeat(1200)}{{BODY}}`
    });
    db.run('DELETE FROM company_logos WHERE company_id = :companyId', { companyId });
    const inbox = findSalesInbox(db);
    const letter = {
      ...{ inbox_id: inbox.id, to: ['kupac@firma.example'], cc: [], bcc: [], subject: 'Ponuda' },
      ...{
        body_html: `<p>${' \n'.repeat(500_000)}</p>`,
        template_id: 'bench',
        signature_id: null,
        drive_node_ids: []
      }
    };
    const draft = (await (await send('/email/drafts', json(letter))).json()) as {
      id: string;
      version: number;
    };
    return () =>
      send(`/email/drafts/${draft.id}/send`, json({ version: draft.version, operation_id: 'bench-letter' }));
  },
  'lists show large drafts, templates and changes': async ({ db, companyId, send }) => {
    const inbox = findSalesInbox(db);
    const ids = Array.from({ length: 5000 }, (_, number) => `no-such-file-${number}`);
    const text = 'x'.repeat(1_900_000);
    const letter = { inbox_id: inbox.id, to: [], cc: [], bcc: [], subject: '', drive_node_ids: [] };
    for (let number = 0; number < 25; number += 1) {
      await send(
        '/email/drafts',
        json({ ...letter, body_html: text, template_id: null, signature_id: null })
      );
      await send('/document/despatch-templates', json({ name: `Šablon ${number}`, data: text }));
      await send('/drive/nodes/batch-delete', json({ node_ids: ids }));
    }
    return async () => {
      for (const path of [
        '/email/drafts',
        '/document/despatch-templates',
        `/company/${companyId}/audit-logs`
      ])
        await (await send(path)).arrayBuffer();
    };
  },
  'an audit log of 50,000 entries is saved as a table': ({ db, companyId, send }) => {
    db.run(
      `WITH RECURSIVE entries (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM entries WHERE number < 50000)
       INSERT INTO audit_log (id, at, company_id, action, path, details)
       SELECT 'bench-' || number, '2026-12-01T10:00:00.000Z', :companyId, 'POST /company/:companyId/notes', '/notes', '{}' FROM entries`,
      { companyId }
    );
    return async () => (await send(`/company/${companyId}/audit-logs/export`)).arrayBuffer();
  },
  'an invoice of 1,000 lines is compared with a delivery of 2,000': ({ db, companyId, send }) => {
    const { id, invoice_id, supplier_pib } = db.one<{ id: string; invoice_id: string; supplier_pib: string }>(
      `SELECT ap_cases.* FROM ap_cases JOIN invoices ON invoices.id = invoice_id
       WHERE ap_cases.company_id = :companyId AND type = '380' AND is_open`,
      { companyId }
    )!;
    const article = (number: number) => ({ name: `Ventil ${number % 700}`, SellersItemID: '', unit: 'H87' });
    db.insert('despatch_advices', {
      ...{ id: 'bench', company_id: companyId, number: 'OTP-BENCH', doc_kind: 'DESPATCH', direction: 'IN' },
      ...{
        status: 'DeliveryConfirmed',
        issue_date: '2026-12-01',
        partner_name: '',
        partner_pib: supplier_pib
      },
      ...{ search_text: '', created_at: '2026-12-01' },
      content: JSON.stringify({
        items: Array.from({ length: 2000 }, (_, number) => ({
          id: number,
          ...article(number),
          quantity: '3'
        }))
      })
    });
    const line = {
      jm_price: 100,
      quantity: 2,
      jm: 'H87',
      tax_category: 'S20',
      tax: '20',
      total: 200,
      pdv: 40
    };
    db.run(
      `UPDATE invoice_contents SET request_data = json_set(request_data, '$.items', json(:items),
         '$.invoice.despatch_advices', json(:advices)) WHERE invoice_id = :invoice_id`,
      {
        invoice_id,
        items: JSON.stringify(Array.from({ length: 1000 }, (_, number) => ({ ...line, ...article(number) }))),
        advices: JSON.stringify([{ id: 'bench', number: 'OTP-BENCH', doc_kind: 'DESPATCH' }])
      }
    );
    return () => send(`/company/${companyId}/ap/cases/${id}/preview-match`, json({}));
  },
  '5,000 files are shared by a rule': async ({ service, db, companyId, send }) => {
    const drive = await findDrive(send);
    const folder = addFolder(db, drive, 'Za advokata');
    fill(db, drive, folder, 0, 5000);
    db.run(
      `INSERT INTO drive_versions (node_id, number, workspace_id, size, hash, created_at)
       SELECT id, 1, workspace_id, 1, (SELECT hash FROM drive_versions LIMIT 1), created_at
       FROM drive_nodes WHERE parent_id = :folder`,
      { folder }
    );
    const rule = db.one<{ id: number }>(
      'SELECT id FROM share_workflows WHERE company_id = :companyId AND is_active',
      { companyId }
    )!;
    db.run(
      `UPDATE share_workflows SET scope = json_set(scope, '$.folder_ids', json_array(:folder)) WHERE id = :id`,
      {
        id: rule.id,
        folder: String(folder)
      }
    );
    db.run(
      `INSERT INTO share_workflow_items (workflow_id, kind, item_id, noted_at, trigger_type)
       SELECT :id, 'node', id, '2026-12-01T10:00:00.000Z', 'file_uploaded' FROM drive_nodes WHERE parent_id = :folder`,
      { id: rule.id, folder }
    );
    return () => {
      startJob(db, 'WORKFLOW_SHARING', { companyId }, { workflowId: rule.id });
      return allJobs(service);
    };
  },
  'the answers of a month are forgotten': ({ service, db }) => {
    db.run(
      `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT 60000)
       INSERT INTO operations (caller, operation_id, action, answer, at, wish)
       SELECT 'u' || (n % 300), n, 'POST /x', printf('%.*c', iif(n % 10, 2000, 60000), 'x'), '2020-01-01', '' FROM numbers`
    );
    return () => {
      startJob(db, 'TIDYING', {}, { since: '', until: '' });
      return allJobs(service);
    };
  },
  'a type of 100,000 archived documents gets another period': async ({ service, db, companyId, send }) => {
    const groups = (await (await send(`/company/${companyId}/document-groups`)).json()) as DocumentGroup[];
    const { id, group_id: _group, ...type } = groups.find(({ is_system }) => !is_system)!.subgroups[0]!;
    fillArchive(db, companyId, [{ id }]);
    const change = { ...json({ ...type, saving_duration: 84 }), method: 'PUT' };
    return async () => {
      await send(`/company/document-subgroups/${id}`, change);
      await allJobs(service);
    };
  },
  '4,000 strangers sign in at once with 100 KB': ({ service }) => {
    const body = JSON.stringify({ login: 'x'.repeat(100_000), password: 'x' });
    return () => flood(service, '/user/login', { count: 4000, headers: {}, body }, 413);
  },
  'somebody saves 4,000 times 100 KB at once': ({ service, headers }) => {
    const body = JSON.stringify({ name: 'Šablon', data: 'x'.repeat(100_000) });
    return () => flood(service, '/document/despatch-templates', { count: 4000, headers, body }, 200);
  }
};

/** How long others wait for the smallest answer while somebody sends, orders or opens the largest there is. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id: companyId } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const own = { ...(await signIn(address, 'milica.saric')), company_id: companyId };
    const sendWith =
      (known: Headers): Send =>
      async (path, { headers, ...sent } = {}, status = 200) => {
        const answer = await fetch(`${address}/v1${path}`, { ...sent, headers: { ...known, ...headers } });
        if (answer.status !== status) throw new Error(`${path} answered ${await answer.text()}`);
        return answer;
      };
    const sendAsColleague = sendWith(await signIn(address, 'nikola.djukic'));
    const bench = {
      ...{ service, db, companyId, headers: own },
      ...{ send: sendWith(own), sendAsStranger: sendWith({}) }
    };

    const figures: Figure[] = [];
    for (const [name, prepare] of Object.entries(cases)) {
      const work = await prepare(bench);
      // Held up by that for long, the service ends idle connections. The next call must not take one of them.
      await pause(100);
      const longest = await longestPing(() => sendAsColleague('/user/access'), work);
      const value = `${longest.toFixed(0)} ms`;
      figures.push({ name: `while ${name}`, value, limit: `at most ${limit} ms`, ok: longest <= limit });
    }
    return figures;
  } finally {
    await stop();
  }
}

/** Counts the pauses, too: the service runs in this process, and what holds it up holds up the next ping. */
async function longestPing(ping: () => Promise<Response>, work: () => Promise<unknown>) {
  let isDone = false;
  let longest = 0;
  const end = work().finally(() => {
    isDone = true;
  });
  while (!isDone) {
    const start = performance.now();
    await (await ping()).text();
    await pause(2);
    longest = Math.max(longest, performance.now() - start);
  }
  await end;
  return longest;
}
