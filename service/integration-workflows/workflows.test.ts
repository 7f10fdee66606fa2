import { expect, test } from 'vitest';
import { listSmartInboxItems } from '#contract/email-rules.ts';
import { listEmailInboxes } from '#contract/email-inboxes.ts';
import {
  deleteIncomingCandidate,
  importIncomingCandidate,
  listIncomingCandidates
} from '#contract/incoming-invoices.ts';
import {
  applyIntegrationTemplate,
  deleteIntegrationWorkflow,
  listIntegrationExceptions,
  listIntegrationExecutions,
  listIntegrationWorkflows,
  resolveIntegrationException,
  retryIntegrationExecution,
  setIntegrationWorkflowActive
} from '#contract/integration-workflows.ts';
import { getPayableCase, remedyPayableException } from '#contract/payables.ts';
import {
  activatePeppol,
  configurePeppol,
  listPeppolDocuments,
  retryPeppolDocument,
  sendPeppolInvoice
} from '#contract/peppol.ts';
import { activateSap, pauseSap, saveSapConnection } from '#contract/sap.ts';
import { emit } from '../core/events.ts';
import { useService } from '../core/service.double.ts';
import { pdfFile } from '../drive/sample-files.ts';
import { putMessage } from '../email/sample-server.ts';

const { person, service, db, soon } = useService();
type Person = Awaited<ReturnType<typeof person>>;

const runOf = async ({ call }: Person, subject: string) =>
  (await call(listIntegrationExecutions)).find((run) => run.subject.includes(subject));

test('who joins Peppol finds its invoices among the incoming ones, also those that came during a pause', async () => {
  const triglav = await person('milica.saric', 'Triglav');
  const sava = await person('milica.saric', 'Sava');
  const { call, companyId } = sava;
  db().run("UPDATE companies SET region = 'eu' WHERE id = :companyId", { companyId });
  const own = { participant_scheme: '9948', participant_id: '108734526' };
  await call(configurePeppol, { body: own });
  await call(activatePeppol);
  const workflow = (await call(listIntegrationWorkflows)).find(
    ({ template }) => template === 'peppol_purchases'
  )!;
  expect(workflow).toMatchObject({ status: 'active', is_system: true });
  const params = { workflowId: workflow.id };
  expect(await call(deleteIntegrationWorkflow, { params })).toMatchObject({ code: 'WORKFLOW_OF_SYSTEM' });
  await call(setIntegrationWorkflowActive, { params, body: { is_active: false } });

  const invoice = db().one<{ id: string; number: string }>(
    `SELECT id, invoice_number AS number FROM invoices
     WHERE company_id = :companyId AND sales_type = 'sales' AND type = '380' AND status = 'not_sef'
       AND id NOT IN (SELECT invoice_id FROM peppol_documents WHERE invoice_id IS NOT NULL) LIMIT 1`,
    { companyId: triglav.companyId }
  )!;
  await triglav.call(sendPeppolInvoice, {
    body: {
      invoice_id: invoice.id,
      receiver_scheme: own.participant_scheme,
      receiver_id: own.participant_id,
      idempotency_key: 'to-sava'
    }
  });
  const arrived = async () => (await call(listPeppolDocuments, { query: {} })).documents[0];
  await soon(async () => expect(await arrived()).toMatchObject({ status: 'received' }));
  expect(await runOf(sava, invoice.number)).toBeUndefined();

  await call(setIntegrationWorkflowActive, { params, body: { is_active: true } });
  await soon(async () =>
    expect(await runOf(sava, invoice.number)).toMatchObject({ status: 'completed', error_code: '' })
  );
  expect(await arrived()).toMatchObject({ status: 'received', awaits_review: true });
  // Whoever goes on with it doesn't get it once more.
  await call(setIntegrationWorkflowActive, { params, body: { is_active: false } });
  await call(setIntegrationWorkflowActive, { params, body: { is_active: true } });
  const waiting = async () =>
    (await call(listIncomingCandidates, { query: { source: 'peppol' } })).candidates;
  expect(await waiting()).toMatchObject([
    { status: 'needs_review', invoice: { invoice_number: invoice.number } }
  ]);

  const remove = async () =>
    call(deleteIncomingCandidate, { params: { candidateId: (await waiting())[0]!.id } });
  await remove();
  expect(await arrived()).toMatchObject({ status: 'failed', awaits_review: false });
  await call(retryPeppolDocument, { params: { peppolDocumentId: (await arrived())!.id } });
  await soon(async () => expect(await arrived()).toMatchObject({ awaits_review: true }));
  const [{ id: candidateId, version } = { id: '', version: 0 }] = await waiting();
  await call(importIncomingCandidate, { params: { candidateId }, body: { version } });
  expect(await arrived()).toMatchObject({ status: 'processed', awaits_review: false });
  db().run("UPDATE companies SET region = 'rs' WHERE id = :companyId", { companyId });
});

const address = 'nikola.djukic@savaoprema.rs';
async function arrives(subject: string) {
  const { bytes } = await pdfFile([subject, 'Datum: 12.10.2026.', 'Ukupno: 1.200,00 RSD']);
  const source = [
    `Message-ID: <${subject.replace(/\W/g, '')}@banka.rs>`,
    'From: Savska banka <izvodi@banka.rs>',
    `To: ${address}`,
    `Subject: ${subject}`,
    `Date: ${new Date().toUTCString()}`,
    'Content-Type: application/pdf; name="Izvod.pdf"',
    'Content-Disposition: attachment; filename="Izvod.pdf"',
    'Content-Transfer-Encoding: base64',
    '',
    Buffer.from(bytes).toString('base64')
  ].join('\r\n');
  await putMessage(service(), address, Buffer.from(source), { folder: 'INBOX' });
  db().transaction(() => emit(db(), 'email.sample-delivered', { address }));
}

test('documents from mail lie in their folders, and those that could not be filed wait for a person', async () => {
  const milica = await person('milica.saric', 'Sava');
  const nikola = await person('nikola.djukic', 'Sava');
  const { call, companyId } = milica;
  const [inbox] = (await nikola.call(listEmailInboxes)).inboxes;
  const known = (await call(listIntegrationWorkflows)).find(({ template }) => template === 'mail_to_drive');
  const configuration = {
    ...known!.configuration!,
    inbox_ids: [inbox!.id],
    path_segments: ['document_type' as const, 'year' as const]
  };
  const body = { key: 'mail_to_drive' as const, configuration };
  await call(applyIntegrationTemplate, { body });
  expect(await call(applyIntegrationTemplate, { body })).toMatchObject({ code: 'VERSION_CONFLICT' });

  // Whose mail it isn't, learns of it only where it has come.
  const address = inbox!.email;
  await arrives('Izvod broj 901');
  await soon(async () => expect(await runOf(milica, address)).toMatchObject({ status: 'completed' }));
  const { items } = await nikola.call(listSmartInboxItems, { query: { status: 'auto_filed' } });
  expect(items[0]?.filed_path).toMatch(/Dokumenti iz pošte.*Izvod.*2\d{3}$/);

  // Nikola may not file the mail of others, and Milica's workflow now acts in the name of nobody.
  db().run('UPDATE integration_workflows SET created_by = NULL WHERE company_id = :companyId', { companyId });
  await arrives('Izvod broj 902');
  await soon(async () =>
    expect(await runOf(milica, address)).toMatchObject({ status: 'failed', error_code: 'RIGHTS_LOST' })
  );
  const { id: executionId } = (await runOf(milica, address))!;
  const waits = async () => (await call(listIntegrationExceptions)).some(({ id }) => id === executionId);
  expect(await waits()).toBe(true);
  const params = { workflowId: known!.id, executionId };
  await call(setIntegrationWorkflowActive, { params, body: { is_active: false } });
  expect(await call(retryIntegrationExecution, { params })).toMatchObject({ code: 'WORKFLOW_PAUSED' });
  await call(resolveIntegrationException, { params });
  expect(await waits()).toBe(false);

  await call(setIntegrationWorkflowActive, { params, body: { is_active: true } });
  await call(retryIntegrationExecution, { params });
  await soon(async () => expect(await runOf(milica, address)).toMatchObject({ status: 'completed' }));
});

test('approved payables are posted in SAP, and what it refuses is posted once that is mended', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { call, companyId } = milica;
  const body = { key: 'payables_to_sap' as const };
  expect(await call(applyIntegrationTemplate, { body })).toMatchObject({
    code: 'INTEGRATION_PREREQUISITE_REQUIRED'
  });
  const connect = async (company_db: string) => {
    const access = { server: 'https://sap.example', username: 'velmora', password: 'sample' };
    await call(saveSapConnection, { body: { ...access, company_db } });
    await call(activateSap);
  };
  await connect('SBO_CLOSED');
  expect(await call(applyIntegrationTemplate, { body })).toMatchObject({ status: 'active' });

  const refused = db().one<{ caseId: string; exceptionId: string; number: string }>(
    `SELECT ap_cases.id AS caseId, ap_exceptions.id AS exceptionId, invoice_number AS number
     FROM ap_cases JOIN ap_exceptions ON case_id = ap_cases.id
     WHERE company_id = :companyId AND state = 'posting_failed' AND resolved_at IS NULL`,
    { companyId }
  )!;
  await call(remedyPayableException, {
    params: refused,
    body: { kind: 'retry_posting', operation_id: 'sap-1' }
  });
  await soon(async () =>
    expect(await runOf(milica, refused.number)).toMatchObject({
      status: 'failed',
      error_code: 'PERIOD_CLOSED'
    })
  );

  await connect('SBO_SAMPLE');
  const { id: executionId } = (await runOf(milica, refused.number))!;
  await call(retryIntegrationExecution, { params: { executionId } });
  await soon(async () =>
    expect(await runOf(milica, refused.number)).toMatchObject({ status: 'completed', error_code: '' })
  );
  const { posting } = await call(getPayableCase, { params: refused });
  expect(posting?.document_number).toMatch(/^PU-/);
  await call(pauseSap);
  const workflows = await call(listIntegrationWorkflows);
  expect(workflows.find(({ template }) => template === body.key)).toMatchObject({ status: 'blocked' });
});
