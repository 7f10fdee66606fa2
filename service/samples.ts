import { hashPassword } from './account/passwords.ts';
import { addSampleUsers } from './account/samples.ts';
import { addSampleRegistry } from './archive/registry/samples.ts';
import { addSampleActs } from './archive/signing/samples.ts';
import { addSampleReviews } from './archive/review/samples.ts';
import { addSampleLibrary } from './archive/library/samples.ts';
import { addSampleArchive } from './archive/samples.ts';
import { addSampleKeys } from './api-keys/samples.ts';
import { addSampleWebhooks } from './webhooks/samples.ts';
import { addSampleBizniSoft } from './biznisoft/samples.ts';
import { addSampleAutomations } from './automations/samples.ts';
import { addSampleLandlord } from './asset-assurance/samples.ts';
import { addSampleEvents } from './calendar/samples.ts';
import { addMemberWith } from './company/system-roles.ts';
import { addSampleCompanies } from './company/samples.ts';
import type { Service } from './core/service.ts';
import { addSampleDespatches } from './despatch/samples.ts';
import { addSampleDrives } from './drive/samples.ts';
import { addSampleMail } from './email/samples.ts';
import { addSampleReceipts } from './fiscal-receipts/samples.ts';
import { addSampleWorkflows } from './integration-workflows/samples.ts';
import { addSampleInventory } from './inventory/samples.ts';
import { addSampleExports } from './invoices/samples-abroad.ts';
import { addSampleInvoices } from './invoices/samples.ts';
import { addWaitingInvoices } from './invoices/samples-waiting.ts';
import { addSampleMicrosoft365 } from './microsoft365/samples.ts';
import { addSampleNotes } from './notes/samples.ts';
import { addSampleNotifications } from './notifications/samples.ts';
import { addSampleBenchmarks } from './operator/benchmarks/samples.ts';
import { addSampleActivity } from './operator/operations/samples.ts';
import { addSampleReports } from './operator/reports/samples.ts';
import { addSampleBoard } from './operator/sales/samples.ts';
import { addSamplePolicies } from './operator/versions/samples.ts';
import { addSamplePartners } from './partners/samples.ts';
import { addSamplePayables } from './payables/samples.ts';
import { addSamplePeppol } from './peppol/samples.ts';
import { addSampleImports } from './purchases/samples.ts';
import { addSampleSap } from './sap/samples.ts';
import { addSampleSellables } from './sellables/samples.ts';
import { addSampleShares } from './share/samples.ts';

export const defaultSamplePassword = 'velmora2026';

/** Whether the sample users can sign in: the data may be older than the wish for samples. */
export const hasSamples = ({ db }: Service) =>
  Boolean(db.one("SELECT 1 FROM users WHERE username = 'milica.saric'"));

/** Fills an empty data folder with companies at work. Answers false, and does nothing, where somebody already is. */
export async function addSamples(service: Service, password = defaultSamplePassword) {
  const { db } = service;
  if (db.one('SELECT 1 FROM users LIMIT 1')) return false;
  const passwordHash = await hashPassword(password);
  const now = new Date().toISOString();
  const companyId = db.transaction(() => {
    const users = addSampleUsers(db, passwordHash, now);
    const companies = addSampleCompanies(db, now);
    addSampleDespatches(db, companies, now);

    addMemberWith(db, companies.sava, users.milica, ['*'], now);
    addMemberWith(db, companies.triglav, users.milica, ['*'], now);
    addMemberWith(db, companies.sava, users.nikola, ['email-access', 'archive-document'], now);
    addMemberWith(db, companies.vrsac, users.petar, ['*'], now);
    addMemberWith(db, companies.vrsac, users.sales, ['archive-document'], now);
    addMemberWith(db, companies.vrsac, users.purchase, ['ap-cases-read', 'ap-approvals-decide'], now);
    addMemberWith(db, companies.bilans, users.ana, ['*'], now);

    addSampleSap(db, companies.vrsac);
    addSampleEvents(db, companies.sava, now);
    addSampleNotes(db, companies.sava, users.milica, now);
    addSamplePartners(db);
    addSampleSellables(db);
    addSampleInvoices(db, now);
    addSampleExports(db, companies.sava, now);
    addWaitingInvoices(db, now);
    addSampleInventory(db, companies.sava, users.milica, now);
    addSampleReceipts(db, { id: companies.sava, pib: '108734526' }, now);
    addSampleNotifications(db, now);
    return companies.sava;
  });
  await addSampleImports(service, companyId, now);
  db.transaction(() => addSamplePayables(db, now));
  await addSampleDrives(service, now);
  await addSampleShares(service, now);
  await addSampleArchive(service, companyId, now);
  db.transaction(() => addSampleLibrary(db, companyId, now));
  await addSampleReviews(service, companyId, now);
  await addSampleActs(service, companyId, now);
  db.transaction(() => addSampleRegistry(db, companyId, now));
  await addSampleMail(service, now);
  await addSampleLandlord(service, now);
  await addSamplePeppol(service, now);
  const { id: milica } = db.one<{ id: string }>("SELECT id FROM users WHERE username = 'milica.saric'")!;
  db.transaction(() => {
    addSampleAutomations(db, companyId, milica, now);
    addSampleWorkflows(db, companyId, milica, now);
    addSampleKeys(db, companyId, now);
    addSampleMicrosoft365(db, companyId, now);
    addSampleWebhooks(db, companyId, now);
    addSampleBizniSoft(db, companyId, now);
    addSampleActivity(db, now);
    addSampleReports(db, now);
    addSamplePolicies(db, now);
    addSampleBenchmarks(db, now);
    addSampleBoard(db, now);
  });
  return true;
}
