import { createHash } from 'node:crypto';
import { v7 as newId } from 'uuid';
import type { Database } from '../../core/database.ts';

const minute = 60_000;
const ofCompany = '/v1/company/:companyId';
/** Minutes ago, who, at what, what he says of it, and the failure itself. */
const reports = [
  [
    ...[12, 'milica.saric', 'POST', `${ofCompany}/invoices/:invoiceId/send`],
    'Faktura se ne šalje. Kliknem Pošalji, vrti se pola minuta i onda izađe greška. Kupac čeka fakturu do podneva, a juče je sve radilo.',
    `TimeoutError: no answer after 30000 ms
    at request (service/exchange/client.ts:63:13)
    at async sendInvoice (service/invoices/sending.ts:118:11)`
  ],
  [
    ...[64, 'petar.ilic', 'GET', '/v1/drive/nodes/:nodeId/preview'],
    'Ne mogu da otvorim ugovor iz maja',
    `RangeError: Invalid array length
    at readPage (documents/reading/pdf-text.ts:204:17)
    at drawPreview (service/drive/previews.ts:58:9)`
  ],
  [
    ...[188, 'nikola.djukic', 'POST', '/v1/document/despatch-advice/send'],
    'Greška pri štampi otpremnice. Otpremnica ima 64 stavke, kraće prolaze.',
    `TypeError: Cannot read properties of undefined (reading 'height')
    at placeLines (pdf-templates/despatch/lines.ts:91:30)`
  ],
  [
    ...[1510, 'ana.kovac', 'GET', '/v1/archive/books/:year'],
    '',
    `Error: database or disk is full
    at Database.all (service/core/database.ts:148:22)`
  ],
  [
    ...[4400, 'vrsac.prodaja', 'PUT', `${ofCompany}/logo`],
    'Logo se vraća na stari posle svake izmene.',
    `Error: Input buffer contains unsupported image format
    at drawLogo (service/company-settings/logo.ts:31:11)`
  ]
] as [number, string, string, string, string, string][];

/** What people have reported; the oldest one is resolved. */
export function addSampleReports(db: Database, now: string) {
  const ago = (minutes: number) => new Date(Date.parse(now) - minutes * minute).toISOString();
  const operator = db.one<{ id: string }>("SELECT id FROM users WHERE username = 'operator'");
  for (const [minutes, username, method, path, description, stack] of reports) {
    const reporter = db.one<{ user_id: string; company_id: string }>(
      `SELECT user_id, company_id FROM members JOIN users ON users.id = user_id
       WHERE username = :username ORDER BY members.created_at LIMIT 1`,
      { username }
    );
    const isOldest = minutes === reports.at(-1)![0];
    db.insert('error_reports', {
      ...{
        id: newId(),
        at: ago(minutes),
        request_id: newId(),
        method,
        path,
        stack,
        description,
        ...reporter
      },
      fingerprint: createHash('sha256').update(stack).digest('hex'),
      ...(isOldest && { resolved_at: ago(minutes - 300), resolver_id: operator?.id })
    });
  }
}
