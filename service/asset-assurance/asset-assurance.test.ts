import { expect, test } from 'vitest';
import {
  createEntity,
  createPortfolio,
  getPortfolio,
  getPortfolioOverview,
  listEntities,
  listPortfolios,
  moveEntity,
  updateEntity,
  type PortfolioEntity
} from '#contract/asset-assurance.ts';
import {
  checkPortfolio,
  decideDocumentLink,
  decideEntityProposal,
  decideRenewal,
  getDiscovery,
  getDocumentContent,
  getRegisterDocument,
  linkDocument,
  listDocumentLinks,
  listEntityProposals,
  listRegisterDocuments,
  listRenewals,
  reportPortfolioExport,
  setDiscoveryFolder,
  setDocumentType
} from '#contract/assurance-documents.ts';
import { commitImport, dryRunImport, listImportItems } from '#contract/assurance-imports.ts';
import {
  assignIssues,
  createEvidenceRequest,
  getEvidenceUpload,
  getIssue,
  listIssues,
  mostEvidence,
  recheckIssue,
  uploadIssueEvidence,
  waiveIssue,
  type PortfolioIssue
} from '#contract/assurance-issues.ts';
import { applyRulebook, listRulebooks, saveRulebookDraft } from '#contract/assurance-rulebooks.ts';
import {
  createSupportAccess,
  getCurrentReport,
  getPortfolioConfiguration,
  getProcessingPolicy,
  getSupportAccess,
  publishPortfolioConfiguration,
  revokeSupportAccess,
  savePortfolioConfiguration,
  saveProcessingPolicy
} from '#contract/assurance-settings.ts';
import {
  adoptFieldClaim,
  createFieldClaim,
  listEntityFields,
  listFieldClaims,
  listFieldDecisions,
  listPropertyUnits
} from '#contract/assurance-values.ts';
import { createDriveFolder, deleteDriveNode, restoreDriveNode } from '#contract/drive.ts';
import { uploadDriveFile } from '#contract/drive-files.ts';
import { writeCollected } from '../core/counting.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { useService } from '../core/service.double.ts';
import { pdfFile } from '../drive/sample-files.ts';

const { person, db, address, jobsDone, callWith } = useService();

async function landlord(login = 'zoran.stojic') {
  const at = await person(login, 'Lipov gaj');
  const portfolioId = db().one<{ id: string }>(
    "SELECT id FROM portfolios WHERE name = 'Beograd i okolina'"
  )!.id;
  const params = { portfolioId };
  const place = (name: string) =>
    db().one<{ id: string }>('SELECT id FROM portfolio_entities WHERE display_name = :name', { name })!.id;
  const issues = async (view: 'open' | 'completed' = 'open') =>
    (await at.call(listIssues, { params, query: { view, limit: 200 } })).items;
  const issueOf = async (subject: string, entity: string) =>
    (await issues()).find((issue) => issue.subject === subject && issue.entity_name === entity);
  return { ...at, portfolioId, params, place, issues, issueOf };
}

/** As papers write it. */
const day = (inDays: number) =>
  `${dayOf(new Date(Date.now() + inDays * dayLength).toISOString())
    .split('-')
    .reverse()
    .join('.')}.`;

const statusOf = async (at: Awaited<ReturnType<typeof landlord>>, { id }: PortfolioIssue) =>
  (await at.call(getIssue, { params: { issueId: id } })).issue.status;

test('a decided value outlives its paper, ends the task, and nobody decides over a newer state', async () => {
  const at = await landlord();
  const params = { ...at.params, entityId: at.place('Pekara Žito i so'), fieldKey: 'lease.rent' };
  const conflict = (await at.issueOf('Zakupnina', 'Pekara Žito i so'))!;
  expect(conflict.issue_type).toBe('conflicting_value');
  const field = (await at.call(listEntityFields, { params })).items.find(
    ({ definition }) => definition.field_key === 'lease.rent'
  )!;
  // Who brings all papers at once brings the contract after its annex, in the order of their names.
  db().run(
    `UPDATE portfolio_documents SET updated_at = substr(updated_at, 1, 10) || 'T23:59:59.999Z'
     WHERE title LIKE 'Ugovor o zakupu, lokal 2%'`
  );
  const annex = (await at.call(listFieldClaims, { params })).items[0]!;
  expect(annex.document_title).toBe('Aneks 1, lokal 2.pdf');
  const body = {
    controlling_claim_id: annex.id,
    resolution_reason: 'Aneks važi',
    expected_version: field.resolution.version,
    expected_claim_version: annex.version
  };
  const decided = await at.call(adoptFieldClaim, { params, body });
  expect(decided.resolution).toMatchObject({
    state: 'verified',
    resolved_value: { amount: 1150, currency: 'EUR' }
  });
  expect((await at.call(adoptFieldClaim, { params, body })).code).toBe('VERSION_CONFLICT');
  expect(await statusOf(at, conflict)).toBe('resolved');
  // The building's page shows it beside the unit, and the unit's own page beside the lease.
  for (const place of ['Bulevar 12', 'Lokal 2']) {
    const units = await at.call(listPropertyUnits, { params: { ...at.params, entityId: at.place(place) } });
    const rents = units.items.map(({ lease }) => lease?.rent.value);
    expect(rents).toContainEqual({ amount: 1150, currency: 'EUR' });
  }

  await at.call(deleteDriveNode, { params: { nodeId: annex.document_record_id } });
  await jobsDone();
  const { items } = await at.call(listEntityFields, { params });
  expect(
    items.find(({ definition }) => definition.field_key === 'lease.rent')!.resolution.resolved_value
  ).toEqual({
    amount: 1150,
    currency: 'EUR'
  });
  expect((await at.call(listFieldDecisions, { params })).items[0]).toMatchObject({
    user_name: 'Zoran Stojić',
    document_title: 'Aneks 1, lokal 2.pdf',
    quoted_text: expect.stringContaining('1.150,00') as string
  });
});

/** A value that a person enters, and decides for, at a place. */
function entering(at: Awaited<ReturnType<typeof landlord>>, entityId: string, fieldKey: string) {
  const params = { ...at.params, entityId, fieldKey };
  const enter = (value: unknown) =>
    at.call(createFieldClaim, {
      params,
      body: {
        source_kind: 'manual',
        document_record_id: '',
        import_run_id: '',
        evidence_span_id: '',
        source_system: 'manual_review',
        source_record_id: '',
        processing_run_id: '',
        raw_value: String(value),
        normalized_value: value,
        confidence: null,
        derivation_method: 'entered',
        provenance: { reason: 'Premereno' },
        observed_at: new Date().toISOString()
      }
    });
  const decide = async (value: unknown) => {
    const { items } = await at.call(listEntityFields, { params });
    const { version } = items.find(({ definition }) => definition.field_key === fieldKey)!.resolution;
    const claim = await enter(value);
    const body = {
      controlling_claim_id: claim.id,
      resolution_reason: 'Premereno',
      expected_version: version,
      expected_claim_version: claim.version
    };
    return (await at.call(adoptFieldClaim, { params, body })).resolution;
  };
  return { enter, decide };
}

test('a value that a person enters has the form of its field, and is there once', async () => {
  const at = await landlord();
  const { enter, decide } = entering(at, at.place('Kej 41'), 'property.area');
  expect((await enter('mnogo')).code).toBe('WRONG_VALUE');
  const [first, again] = [await enter(618.5), await enter(618.5)];
  expect(again.id).toBe(first.id);
  // What he enters himself doesn't stand in the way of his decision.
  expect(await decide(620)).toMatchObject({ state: 'verified', resolved_value: 620 });
});

test('a day that a person enters judges the proof anew that didn’t tell it', async () => {
  const at = await landlord();
  const issue = (await at.issueOf('Energetski pasoš', 'Hala Šimanovci'))!;
  const { bytes } = await pdfFile(['Energetski pasoš zgrade', 'Objekat: Industrijska 18, 22310 Šimanovci']);
  const form = new FormData();
  form.set('expected_version', String(issue.version));
  form.set('file', new File([bytes as BlobPart], 'Bez datuma.pdf'));
  await at.call(uploadIssueEvidence, { params: { issueId: issue.id }, body: form as never });
  await jobsDone();
  const shown = async () => {
    const { issue: now, proofs } = await at.call(getIssue, { params: { issueId: issue.id } });
    return [now.status, proofs[0]!.state];
  };
  expect(await shown()).toEqual(['in_review', 'expired']);
  const { decide } = entering(at, at.place('Hala Šimanovci'), 'energy.valid_until');
  // It ends soon, so that the task remains, but nobody has to look at the proof any more.
  await decide(dayOf(new Date(Date.now() + 5 * dayLength).toISOString()));
  expect(await shown()).toEqual(['open', 'accepted']);
});

test('a paper that ends soon is a proof, too, and its task remains as a deadline that holds nothing up', async () => {
  const at = await landlord();
  const issue = (await at.issueOf('Polisa osiguranja', 'Kej 41'))!;
  const { bytes } = await pdfFile([
    'Polisa osiguranja imovine',
    'Osigurani objekat: Kej oslobođenja 41, 11080 Zemun',
    `Važi do: ${day(5)}`
  ]);
  const form = new FormData();
  form.set('expected_version', String(issue.version));
  form.set('file', new File([bytes as BlobPart], 'Ističe.pdf'));
  await at.call(uploadIssueEvidence, { params: { issueId: issue.id }, body: form as never });
  await jobsDone();
  const { issue: now, proofs } = await at.call(getIssue, { params: { issueId: issue.id } });
  expect(now).toMatchObject({ issue_type: 'expiring', status: 'open', is_blocking: false });
  expect(proofs[0]!.state).toBe('accepted');
  // For the tests that follow, this building has no policy.
  await at.call(deleteDriveNode, { params: { nodeId: proofs[0]!.document_record_id } });
  await jobsDone();
});

test('in the trash a paper proves nothing, and back from there it does again', async () => {
  const at = await landlord();
  const { items } = await at.call(listRegisterDocuments, {
    params: at.params,
    query: { search: 'hala simanovci' }
  });
  const policy = items.find(({ category }) => category === 'insurance')!;
  const params = { nodeId: policy.document_record_id };
  expect(await at.issueOf('Polisa osiguranja', 'Hala Šimanovci')).toBeUndefined();
  await at.call(deleteDriveNode, { params });
  await jobsDone();
  const issue = (await at.issueOf('Polisa osiguranja', 'Hala Šimanovci'))!;
  expect(issue).toMatchObject({ issue_type: 'missing_document', is_blocking: true });
  await at.call(restoreDriveNode, { params });
  await jobsDone();
  expect(await statusOf(at, issue)).toBe('resolved');
});

test('what a person has waived stays so, until it was fulfilled and lapses', async () => {
  const at = await landlord();
  const issue = (await at.issueOf('Energetski pasoš', 'Kej 41'))!;
  const params = { issueId: issue.id };
  const body = {
    resolution_code: 'not_applicable',
    comment: 'Spomenik kulture',
    expected_version: issue.version
  } as const;
  await at.call(waiveIssue, { params, body });
  await at.call(recheckIssue, { params, body: {} });
  expect(await at.issueOf('Energetski pasoš', 'Kej 41')).toBeUndefined();
  expect((await at.issues('completed')).map(({ id }) => id)).toContain(issue.id);
});

test('what has left the portfolio is out of use with all in it, and its tasks go on once it is back', async () => {
  const at = await landlord();
  const { params } = at;
  const yesterday = dayOf(new Date(Date.now() - dayLength).toISOString());
  const houseId = at.place('Bulevar 12');
  const house = async () => {
    const { items } = await at.call(listEntities, { params, query: { reference: houseId } });
    return items[0]!;
  };
  const change = async (facts: Partial<PortfolioEntity>) => {
    const { id: entityId, version, ...known } = await house();
    const body = { ...known, ...facts, expected_version: version };
    await at.call(updateEntity, { params: { ...params, entityId }, body });
    await jobsDone();
  };
  const unitsOf = async () =>
    (await at.call(getCurrentReport, { params })).buildings.find(({ name }) => name === 'Bulevar 12')?.units;
  const tasks = async () => {
    const below = db()
      .all<{ id: string }>('SELECT id FROM portfolio_entities WHERE building_id = :houseId', { houseId })
      .map(({ id }) => id);
    return (await at.issues())
      .filter(({ entity_id: id, issue_type: type }) => type !== 'manual_task' && below.includes(id!))
      .map(({ id, owner_id: owner }) => [id, owner])
      .sort();
  };
  const { id: issueId, version, due_at: dueAt } = (await at.issueOf('Energetski pasoš', 'Bulevar 12'))!;
  const [owner] = db().all<{ id: string }>("SELECT id FROM users WHERE username = 'zoran.stojic'");
  await at.call(assignIssues, {
    params,
    body: {
      owner_id: owner!.id,
      due_at: dueAt ?? '',
      selection: { mode: 'page', issue_ids: [issueId], expected_versions: { [issueId]: version } }
    }
  });
  const before = { tasks: await tasks(), units: await unitsOf() };
  expect(before.tasks).toContainEqual([issueId, owner!.id]);

  await change({ valid_to: yesterday });
  expect([(await house()).status, await tasks(), await unitsOf()]).toEqual(['archived', [], undefined]);
  // Its end is put off.
  await change({ valid_to: null });
  expect({ tasks: await tasks(), units: await unitsOf() }).toEqual(before);
  // Somebody brings it back by itself.
  await change({ valid_to: yesterday });
  await change({ status: 'active' });
  expect(await house()).toMatchObject({ status: 'active', valid_to: null });
  expect({ tasks: await tasks(), units: await unitsOf() }).toEqual(before);
});

test('a checklist is a draft until it is applied, and what nothing asks for any more is superseded', async () => {
  const at = await landlord();
  const [book] = (await at.call(listRulebooks)).items;
  const permit = (await at.issueOf('Upotrebna dozvola', 'Glavna 22'))!;
  const requirements = book!.rules.requirements.filter(
    ({ document_category: kind }) => kind !== 'occupancy_permit'
  );
  const body = { key: book!.key, name: book!.name, country_code: 'RS', requirements, expected_revision: 0 };
  const draft = await at.call(saveRulebookDraft, { body });
  expect((await at.call(saveRulebookDraft, { body })).code).toBe('VERSION_CONFLICT');
  await jobsDone();
  expect(await statusOf(at, permit)).toBe('open');
  await at.call(applyRulebook, {
    params: { rulebookId: draft.id },
    body: { expected_revision: draft.revision }
  });
  await jobsDone();
  expect(await statusOf(at, permit)).toBe('superseded');
  // Whoever still looks at the first version must not bring it back.
  const late = await at.call(saveRulebookDraft, { body: { ...body, seen_id: book!.id } });
  expect(late.code).toBe('VERSION_CONFLICT');
});

test('an outsider sends the paper by his link, a person accepts it, and then the link is dead', async () => {
  const at = await landlord();
  const issue = (await at.issueOf('Polisa osiguranja', 'Glavna 22'))!;
  const { upload_url: url } = await at.call(createEvidenceRequest, {
    params: { issueId: issue.id },
    body: {
      expected_issue_version: issue.version,
      recipient_email: 'jovana@stit.example',
      recipient_name: 'Jovana Perić',
      template_key: 'new_document',
      subject: 'Nova polisa',
      message: 'Pošaljite nam novu polisu.'
    }
  });
  const token = url.split('/').at(-1)!;
  const { bytes } = await pdfFile([
    'Polisa osiguranja imovine',
    'Osigurani objekat: Glavna 22, 11080 Zemun',
    'Osiguranje traje od 01.06.2026. do 01.06.2030. u 24:00 časa.'
  ]);
  const send = async (region: string, key: string) => {
    const form = new FormData();
    form.set('file', new File([bytes as BlobPart], 'Polisa.pdf'));
    const path = `${address()}/v1/${region}/asset-assurance/evidence-request-upload/${key}/file`;
    return (await fetch(path, { method: 'POST', body: form })).status;
  };
  expect(await Promise.all([send('eu', token), send('rs', `${token}x`)])).toEqual([404, 404]);
  expect(await send('rs', token)).toBe(200);
  // Sent again after a lost answer, it is there once.
  expect(await send('rs', token)).toBe(200);
  await jobsDone();
  const fill = (count: number) => db().run('UPDATE evidence_requests SET file_count = :count', { count });
  fill(mostEvidence);
  expect(await send('rs', token)).toBe(409);
  fill(1);
  const { issue: waiting, proofs } = await at.call(getIssue, { params: { issueId: issue.id } });
  expect(waiting.status).toBe('in_review');
  expect(proofs).toMatchObject([{ state: 'waiting', doubt: null }]);
  await at.call(decideDocumentLink, {
    params: { ...at.params, linkId: proofs[0]!.link!.id },
    body: { decision: 'confirm', review_note: '', expected_version: proofs[0]!.link!.version }
  });
  const { issue: ended, events } = await at.call(getIssue, { params: { issueId: issue.id } });
  expect(ended.status).toBe('resolved');
  expect(events.find(({ action }) => action === 'resolved')!.user_name).toBe('Zoran Stojić');
  expect(await send('rs', token)).toBe(404);
});

test('tasks stand by their day, and those without one by their weight', async () => {
  const at = await landlord();
  const weights = ['critical', 'error', 'warning', 'info'];
  const places = (await at.issues()).map(
    ({ due_at: due, severity }) => `${due ?? '9'} ${weights.indexOf(severity)}`
  );
  expect(places).toEqual(places.toSorted());
});

test('many tasks are shared out at once, but for those that somebody has changed meanwhile', async () => {
  const at = await landlord();
  const [one, other] = (await at.issues()) as [PortfolioIssue, PortfolioIssue];
  const jelena = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'jelena.peric'")!.id;
  const answer = await at.call(assignIssues, {
    params: at.params,
    body: {
      owner_id: jelena,
      due_at: '',
      selection: {
        mode: 'page',
        issue_ids: [one.id, other.id],
        expected_versions: { [one.id]: one.version, [other.id]: 0 }
      }
    }
  });
  expect(answer).toEqual({ succeeded_count: 1, selected_count: 2 });
  const { issue } = await at.call(getIssue, { params: { issueId: one.id } });
  expect([issue.owner_id, issue.due_at]).toEqual([jelena, one.due_at]);
});

test('a renewal that is held stays so while its paper is read by other kinds, and after the trash', async () => {
  const at = await landlord();
  const { params } = at;
  const [renewal] = (await at.call(listRenewals, { params })).items;
  const held = await at.call(decideRenewal, {
    params: { ...params, renewalId: renewal!.id },
    body: { decision: 'hold', expected_version: renewal!.version }
  });
  expect([renewal!.state, held.state]).toEqual(['waiting', 'held']);
  const known = await at.issues('completed');
  const { document_types, legal_entities, revision } = await at.call(getPortfolioConfiguration, { params });
  const [first, ...others] = document_types;
  const saved = await at.call(savePortfolioConfiguration, {
    params,
    body: {
      configuration: {
        legal_entities,
        document_types: [{ ...first!, aliasesText: `${first!.aliasesText}\nPotvrda o pokriću` }, ...others]
      },
      expected_revision: revision
    }
  });
  await at.call(publishPortfolioConfiguration, { params, body: { expected_revision: saved.revision } });
  await jobsDone();
  expect((await at.call(listRenewals, { params })).items[0]!.state).toBe('held');
  expect(await at.issues('completed')).toHaveLength(known.length);

  const paper = { params: { nodeId: renewal!.document_record_id } };
  await at.call(deleteDriveNode, paper);
  await jobsDone();
  expect((await at.call(listRenewals, { params })).items).toEqual([]);
  await at.call(restoreDriveNode, paper);
  await jobsDone();
  expect((await at.call(listRenewals, { params })).items[0]!.state).toBe('held');

  // Without the old one nothing is in force before the day of the new one, whatever is decided about that.
  const old = db().one<{ id: number }>('SELECT previous_node_id AS id FROM portfolio_renewals')!;
  await at.call(deleteDriveNode, { params: { nodeId: String(old.id) } });
  await jobsDone();
  const [waiting] = (await at.call(listRenewals, { params })).items;
  const resumed = await at.call(decideRenewal, {
    params: { ...params, renewalId: waiting!.id },
    body: { decision: 'resume', expected_version: waiting!.version }
  });
  expect(resumed.state).toBe('waiting');
  expect(await at.issueOf('Polisa osiguranja', renewal!.entity.display_name)).toMatchObject({
    issue_type: 'missing_document'
  });
  await at.call(restoreDriveNode, { params: { nodeId: String(old.id) } });
  await jobsDone();
});

test('a new paper ends the task of the old one, though its dates were confirmed, once it is known for what it is', async () => {
  const at = await landlord();
  const issue = (await at.issueOf('Energetski pasoš', 'Bulevar 12'))!;
  const { bytes } = await pdfFile([
    'Potvrda broj 12',
    'Zgrada: Bulevar despota Stefana 12, 11000 Beograd',
    'Datum izdavanja: 20.12.2026.',
    'Rok važenja: 19.12.2036.'
  ]);
  const form = new FormData();
  form.set('expected_version', String(issue.version));
  form.set('file', new File([bytes as BlobPart], 'Potvrda.pdf'));
  await at.call(uploadIssueEvidence, { params: { issueId: issue.id }, body: form as never });
  await jobsDone();
  const { issue: reviewed, proofs } = await at.call(getIssue, { params: { issueId: issue.id } });
  expect([reviewed.status, proofs[0]!.state]).toEqual(['in_review', 'other_type']);
  const params = { ...at.params, documentId: proofs[0]!.document_record_id };
  const { version } = await at.call(getRegisterDocument, { params });
  await at.call(setDocumentType, { params, body: { category: 'energy', expected_version: version } });
  await jobsDone();
  expect(await statusOf(at, issue)).toBe('resolved');
});

/** Puts papers into the watched folder, and waits until they are read. */
async function addPapers(at: Awaited<ReturnType<typeof landlord>>, files: Record<string, string[]>) {
  const folder = db().one<{ id: number }>('SELECT folder_id AS id FROM portfolios WHERE id = :id', {
    id: at.portfolioId
  })!;
  for (const [name, lines] of Object.entries(files)) {
    const { bytes } = await pdfFile(lines);
    const form = new FormData();
    form.set('file', new File([bytes as BlobPart], name));
    await at.call(uploadDriveFile, { params: { nodeId: String(folder.id) }, body: form as never });
  }
  await jobsDone();
}

test('only a policy for the same renews one, also before its day, unless a gap remains', async () => {
  const at = await landlord();
  const policy = (coverage: string, from: number, until: number) => [
    'Polisa osiguranja imovine',
    'Osigurani objekat: Luka Dunav 5, 26000 Pančevo',
    `Osiguranje traje od ${day(from)} do ${day(until)}`,
    `Pokriće: ${coverage}`
  ];
  const issue = () => at.issueOf('Polisa osiguranja', 'Magacin Pančevo');
  await addPapers(at, {
    'Požar.pdf': policy('požar i oluja', -355, 10),
    'Požar, kopija.pdf': policy('požar i oluja', -355, 10),
    'Odgovornost.pdf': policy('odgovornost prema trećim licima', -5, 360)
  });
  const { items: renewals } = await at.call(listRenewals, { params: at.params });
  expect(renewals.filter(({ document_title: title }) => title.startsWith('Požar'))).toHaveLength(1);
  const ending = (await issue())!;
  expect(ending).toMatchObject({ issue_type: 'expiring', source_name: 'Požar.pdf' });
  const give = async (name: string, from: number) => {
    const { version } = (await at.call(getIssue, { params: { issueId: ending.id } })).issue;
    const { bytes } = await pdfFile(policy('požar, grad, izliv vode', from, 375));
    const form = new FormData();
    form.set('expected_version', String(version));
    form.set('file', new File([bytes as BlobPart], name));
    await at.call(uploadIssueEvidence, { params: { issueId: ending.id }, body: form as never });
    await jobsDone();
    const { issue: after, proofs } = await at.call(getIssue, { params: { issueId: ending.id } });
    return [after.closed_at !== null, proofs.at(-1)!.state, proofs.at(-1)!.starts_on !== null];
  };
  expect(await give('Kasnije.pdf', 20)).toEqual([false, 'accepted', true]);
  expect(await give('Na vreme.pdf', 10)).toEqual([true, 'accepted', true]);
  const { items: policies } = await at.call(listRegisterDocuments, {
    params: at.params,
    query: { search: 'Na vreme' }
  });
  const { family } = await at.call(getRegisterDocument, {
    params: { ...at.params, documentId: policies[0]!.document_record_id }
  });
  expect(family.map(({ title }) => title).sort()).toEqual([
    'Kasnije.pdf',
    'Na vreme.pdf',
    'Polisa 2025, Magacin Pančevo.pdf',
    'Požar.pdf'
  ]);
});

test('a place that was rejected is not proposed again when its papers are read anew', async () => {
  const at = await landlord();
  const { params } = at;
  const policy = (place: string) => ['Polisa osiguranja imovine', `Osigurani objekat: ${place}`];
  await addPapers(at, {
    'Ružina A.pdf': policy('ulica Ružina 8'),
    'Ružina B.pdf': policy('Ružina 8, 24000 Subotica')
  });
  const { items } = await at.call(listEntityProposals, { params });
  expect(items).toMatchObject([{ address: expect.stringContaining('24000 Subotica') as string }]);
  const { id: proposalId, version } = items[0]!;
  await at.call(decideEntityProposal, {
    params: { ...params, proposalId },
    body: { decision: 'reject', target_entity_id: '', review_note: '', expected_version: version }
  });
  const { items: papers } = await at.call(listRegisterDocuments, { params, query: { search: 'Ružina' } });
  expect(papers).toHaveLength(2);
  for (const { document_record_id: documentId } of papers) {
    const paper = { ...params, documentId };
    const { version: read } = await at.call(getRegisterDocument, { params: paper });
    await at.call(setDocumentType, {
      params: paper,
      body: { category: 'insurance', expected_version: read }
    });
  }
  await jobsDone();
  expect((await at.call(listEntityProposals, { params })).items).toEqual([]);
});

test('a kind of files that the portfolio doesn’t read tells nothing there, unless a person has linked one', async () => {
  const at = await landlord();
  const { params } = at;
  await addPapers(at, { 'Krov.pdf': ['Polisa osiguranja imovine'] });
  const papers = async () => {
    const { items } = await at.call(listRegisterDocuments, { params, query: { per_page: 1000 } });
    return new Set(items.map(({ title }) => title));
  };
  const linked = new Set(
    db()
      .all<{ title: string }>(
        `SELECT title FROM portfolio_documents d JOIN portfolio_links l USING (portfolio_id, node_id)
         WHERE portfolio_id = :portfolioId AND l.state = 'confirmed'`,
        params
      )
      .map(({ title }) => title)
  );
  const before = await papers();
  const { version, ...policy } = await at.call(getProcessingPolicy, { params });
  const without = await at.call(saveProcessingPolicy, {
    params,
    body: { ...policy, file_kinds: ['office', 'mail'], expected_version: version }
  });
  await jobsDone();
  const left = await papers();
  expect([before.has('Krov.pdf'), left.has('Krov.pdf')]).toEqual([true, false]);
  expect([...linked].filter((title) => before.has(title) && !left.has(title))).toEqual([]);
  await at.call(saveProcessingPolicy, { params, body: { ...policy, expected_version: without.version } });
  await jobsDone();
  expect(await papers()).toEqual(before);
});

test('the report says of how many leases nobody knows the rent', async () => {
  const at = await landlord();
  const unknown = async () =>
    (await at.call(getCurrentReport, { params: at.params })).buildings.map(
      (building) => building.unknown_rents ?? 0
    );
  const before = await unknown();
  const { items } = await at.call(listEntities, { params: at.params, query: { search: 'Kej 41' } });
  const { id: parentId, ...facts } = items.find((one) => one.entity_type === 'building')!;
  const add = (type: 'unit' | 'lease', parent_id: string): Promise<PortfolioEntity> =>
    at.call(createEntity, {
      params: at.params,
      body: { ...facts, entity_type: type, parent_id, display_name: `Novi ${type}`, reference: '' }
    });
  await add('lease', (await add('unit', parentId)).id);
  const after = await unknown();
  expect(after.map((count, place) => count - before[place]!).filter(Boolean)).toEqual([1]);
});

test.each([
  ['by hand', 'Šumadijska 14'],
  ['from the review', 'Cvetna 3']
])('papers that came before their building find it, added %s', async (way, street) => {
  const at = await landlord();
  const { params } = at;
  const policy = [
    'Polisa osiguranja imovine',
    `Osigurani objekat: ${street}, 24000 Subotica`,
    'Osiguranje traje od 01.04.2026. do 01.04.2027.'
  ];
  // Nobody can say what kind of paper this is, but it speaks of the building.
  const letter = ['Poštovani,', `u zgradi ${street}, 24000 Subotica, čuje se buka posle ponoći.`];
  // One of them leaves the town out.
  const short = policy.with(1, `Osigurani objekat: ulica ${street}`);
  const files = { [`${street} A.pdf`]: short, [`${street} B.pdf`]: policy, [`${street} C.pdf`]: letter };
  await addPapers(at, files);
  const { items: named, counts } = await at.call(listEntityProposals, { params });
  expect([named.length, counts.entity_proposals]).toEqual([1, 1]);

  if (way === 'by hand') {
    const { items } = await at.call(listEntities, { params, query: { search: 'Kej 41' } });
    const { id: _id, ...kej } = items[0]!;
    const address = { address_line: street, postal_code: '24000', city: 'Subotica' };
    const body = { ...kej, ...address, display_name: street, reference: 'SU-1' };
    await at.call(createEntity, { params, body });
  } else {
    const { id: proposalId, version } = named[0]!;
    const body = { target_entity_id: '', review_note: '', expected_version: version };
    await at.call(decideEntityProposal, {
      params: { ...params, proposalId },
      body: { ...body, decision: 'confirm' }
    });
  }
  await jobsDone();
  const { items: papers } = await at.call(listRegisterDocuments, { params, query: { search: street } });
  const found = papers.filter(({ entities }) => entities[0]?.display_name === street);
  expect(found.map(({ title }) => title).sort()).toEqual(Object.keys(files));
  expect((await at.call(listEntityProposals, { params })).items).toEqual([]);
});

test('a lease names its house, then its flat, and tells of the flat alone, also what was confirmed before', async () => {
  const at = await landlord();
  const { params } = at;
  await addPapers(at, {
    'Zakup.pdf': [
      'Ugovor o zakupu stana',
      'Zakupac: Vesna Kovačević',
      'Predmet zakupa je stan broj 7 u zgradi Ružina 8, 24000 Subotica.',
      'Zakupnina iznosi 400,00 EUR mesečno.'
    ]
  });
  const rentAt = (place: string) => ({ ...params, entityId: at.place(place), fieldKey: 'lease.rent' });
  const confirmRent = async () => {
    const house = rentAt('Ružina 8');
    const [claim] = (await at.call(listFieldClaims, { params: house })).items;
    const { items: known } = await at.call(listEntityFields, { params: house });
    const { resolution } = known.find(({ definition }) => definition.field_key === 'lease.rent')!;
    await at.call(adoptFieldClaim, {
      params: house,
      body: {
        controlling_claim_id: claim!.id,
        resolution_reason: '',
        expected_version: resolution.version,
        expected_claim_version: claim!.version
      }
    });
  };
  for (const name of ['Ružina 8', 'Stan broj 7']) {
    const { items } = await at.call(listEntityProposals, { params });
    expect(items.map(({ display_name: proposed }) => proposed)).toEqual([name]);
    const body = { decision: 'confirm', target_entity_id: '', review_note: '' } as const;
    await at.call(decideEntityProposal, {
      params: { ...params, proposalId: items[0]!.id },
      body: { ...body, expected_version: items[0]!.version }
    });
    await jobsDone();
    if (name === 'Ružina 8') await confirmRent();
  }
  const { items } = await at.call(listRegisterDocuments, { params, query: { search: 'Zakup.pdf' } });
  expect(items[0]!.entities.map(({ display_name: name }) => name)).toEqual(['Stan broj 7']);
  const fields = await at.call(listEntityFields, { params: { ...params, entityId: at.place('Ružina 8') } });
  expect(fields.items.filter(({ resolution }) => resolution.state !== 'unresolved')).toEqual([]);
  const rentsInHouse = async () =>
    (await at.call(getCurrentReport, { params })).buildings.find(({ name }) => name === 'Ružina 8')!.rent;
  expect(await rentsInHouse()).toEqual([{ currency: 'EUR', amount: '400.00' }]);
  // Whoever says that it is about the house as well doesn't double the rent.
  const { document_record_id: documentId } = items[0]!;
  const body = { entity_id: at.place('Ružina 8') };
  await at.call(linkDocument, { params: { ...params, documentId }, body });
  expect(await rentsInHouse()).toEqual([{ currency: 'EUR', amount: '400.00' }]);
  expect((await at.call(listFieldDecisions, { params: rentAt('Stan broj 7') })).items).toHaveLength(1);

  // It was about another place after all: what was confirmed in it isn't known here any more.
  const { links } = await at.call(getRegisterDocument, { params: { ...params, documentId } });
  for (const { id: linkId, version } of links)
    await at.call(decideDocumentLink, {
      params: { ...params, linkId },
      body: { decision: 'reject', review_note: '', expected_version: version }
    });
  expect(await rentsInHouse()).toEqual([]);

  // Also a flat that is known already takes over what was confirmed at its house.
  await addPapers(at, {
    'Novi zakup.pdf': [
      'Ugovor o zakupu stana',
      'Predmet zakupa je stan broj 9 u zgradi Ružina 8, 24000 Subotica.',
      'Zakupnina iznosi 450,00 EUR mesečno.'
    ]
  });
  await confirmRent();
  const [proposal] = (await at.call(listEntityProposals, { params })).items;
  await at.call(decideEntityProposal, {
    params: { ...params, proposalId: proposal!.id },
    body: {
      decision: 'merge',
      target_entity_id: at.place('Stan broj 7'),
      review_note: '',
      expected_version: proposal!.version
    }
  });
  const { items: known } = await at.call(listEntityFields, { params: rentAt('Stan broj 7') });
  const rent = known.find(({ definition }) => definition.field_key === 'lease.rent');
  expect(rent?.resolution).toMatchObject({ state: 'verified', resolved_value: { amount: 450 } });
});

test('a contract that is given for a lease tells of that alone, though it names the flat', async () => {
  const at = await landlord();
  const { params } = at;
  const { items } = await at.call(listEntities, { params, query: { search: 'Kancelarija 102' } });
  const { id: parent_id, ...facts } = items[0]!;
  const lease = { ...facts, entity_type: 'lease', parent_id, display_name: 'Novi zakupac' } as const;
  const { id: entityId } = await at.call(createEntity, { params, body: lease });
  const issue = (await at.issueOf('Ugovor o zakupu', 'Novi zakupac'))!;
  const { bytes } = await pdfFile([
    'Ugovor o zakupu poslovnog prostora',
    'Zakupac: Optika Vid d.o.o.',
    'Predmet zakupa je kancelarija 102 u zgradi Bulevar despota Stefana 12, 11000 Beograd.',
    'Zakupnina iznosi 640,00 EUR mesečno.'
  ]);
  const form = new FormData();
  form.set('expected_version', String(issue.version));
  form.set('file', new File([bytes as BlobPart], 'Ugovor, 102.pdf'));
  await at.call(uploadIssueEvidence, { params: { issueId: issue.id }, body: form as never });
  await jobsDone();
  expect(await statusOf(at, issue)).toBe('resolved');
  const rentAt = async (id: string) =>
    (await at.call(listEntityFields, { params: { ...params, entityId: id } })).items.find(
      ({ definition }) => definition.field_key === 'lease.rent'
    )?.resolution.resolved_value ?? null;
  expect([await rentAt(entityId), await rentAt(parent_id)]).toEqual([{ amount: 640, currency: 'EUR' }, null]);
});

test('places lie only where they can, and never in themselves', async () => {
  const at = await landlord();
  const { items } = await at.call(listEntities, { params: at.params, query: { search: 'bulevar' } });
  const house = items.find((one) => one.entity_type === 'building')!;
  const { id: _id, ...facts } = house;
  const add = (parentId: string | null, name: string): Promise<PortfolioEntity & { code?: string }> =>
    at.call(createEntity, {
      params: at.params,
      body: { ...facts, entity_type: 'unit', parent_id: parentId, display_name: name, reference: '' }
    });
  expect((await add(null, 'Bez zgrade')).code).toBe('WRONG_PARENT');
  const floor = await add(house.id, 'Sprat 3');
  const room = await add(floor.id, 'Soba 301');
  const moved = await at.call(moveEntity, {
    params: { ...at.params, entityId: floor.id },
    body: { parent_id: room.id, expected_version: floor.version }
  });
  expect(moved.code).toBe('WRONG_PARENT');

  // What is out of use takes all along that lies in it, and gets nothing new.
  const setStatus = ({ id: entityId, version, ...kept }: PortfolioEntity, status: 'active' | 'archived') =>
    at.call(updateEntity, {
      params: { ...at.params, entityId },
      body: { ...kept, status, expected_version: version }
    });
  await setStatus(floor, 'archived');
  const { items: rooms } = await at.call(listEntities, { params: at.params, query: { reference: room.id } });
  expect(rooms[0]!.status).toBe('archived');
  expect(await setStatus(rooms[0]!, 'active')).toMatchObject({ code: 'PARENT_ARCHIVED' });
  expect((await add(floor.id, 'Soba 302')).code).toBe('PARENT_ARCHIVED');

  // Back into use comes what went with it, and not what was archived before.
  const find = async ({ id }: PortfolioEntity) =>
    (await at.call(listEntities, { params: at.params, query: { reference: id } })).items[0]!;
  const statuses = async () => [(await find(floor)).status, (await find(rooms[0]!)).status];
  await setStatus(await find(house), 'archived');
  await setStatus(await find(house), 'active');
  expect(await statuses()).toEqual(['archived', 'archived']);
  await setStatus(await find(floor), 'active');
  expect(await statuses()).toEqual(['active', 'active']);
});

test('a table is taken in as it was previewed, and its faulty lines are not', async () => {
  const at = await landlord();
  const table = [
    'Naziv;Šifra;Deo;Grad;Država',
    'Nova zgrada;0012;;Zemun;Slovenija',
    'Soba 1;0012-7-1;0012-7;',
    'Lokal 7;0012-7;0012;',
    'Lokal 8;0012-8;0099;',
    'Dvojnik;0013;;',
    'Dvojnik;0013;;',
    'Podrum;0013-1;0013;',
    'Krug A;A;B;',
    'Krug B;B;A;',
    'Bez šifre;;;',
    'Novo ime;ZAK-2023/022;;',
    'Daleka kuća;0014;;;Nigdina'
  ].join('\r\n');
  const look = (source: string, start = '') => {
    const form = new FormData();
    form.set('source_system', source);
    form.set(
      'mapping',
      JSON.stringify({
        display_name: 'Naziv',
        canonical_key: 'Šifra',
        parent_key: 'Deo',
        city: 'Grad',
        country_code: 'Država'
      })
    );
    form.set('file', new File([start + table], 'objekti.csv'));
    return at.call(dryRunImport, { params: at.params, body: form as never });
  };
  const { run, items } = await look('Tabela');
  // A colleague's preview leaves this one alone.
  await look('Tabela');
  expect(items.map(({ outcome, error }) => error || outcome)).toEqual([
    'created',
    'created',
    'created',
    'PARENT_UNKNOWN',
    'KEY_DOUBLED',
    'KEY_DOUBLED',
    'PARENT_UNKNOWN',
    'WRONG_PARENT',
    'WRONG_PARENT',
    'KEY_MISSING',
    'updated',
    'COUNTRY_UNKNOWN'
  ]);
  const body = { preview_fingerprint: run.preview_fingerprint, expected_version: run.version };
  const done = await at.call(commitImport, { params: { ...at.params, runId: run.id }, body });
  expect(done.run.status).toBe('completed');
  const find = async (reference: string) =>
    (await at.call(listEntities, { params: at.params, query: { reference } })).items;
  expect(await find('0012')).toMatchObject([{ country_code: 'SI' }]);
  expect(await find('0012-7')).toMatchObject([{ entity_type: 'unit', address: 'Zemun' }]);
  const [shop] = await find('0012-7');
  expect(await find('0012-7-1')).toMatchObject([{ parent_id: shop!.id, address: 'Zemun' }]);
  expect(await find('0013')).toEqual([]);
  const faulty = await at.call(listImportItems, { params: { runId: run.id }, query: { outcome: 'invalid' } });
  expect(faulty.items.map(({ row_number: row }) => row)).toEqual([5, 6, 7, 8, 9, 10, 11, 13]);
  // Another table tells of one of them alone: what it leaves empty goes, what it has no column for stays.
  const dated = async (lines: string[]) => {
    const form = new FormData();
    const columns = { display_name: 'Naziv', canonical_key: 'Šifra', valid_from: 'Od', valid_to: 'Do' };
    form.set('source_system', 'Tabela');
    form.set('mapping', JSON.stringify(columns));
    form.set(
      'file',
      new File([['Spisak objekata;;;', '', 'Naziv;Šifra;Od;Do', ...lines].join('\n')], 'od-do.csv')
    );
    const {
      run: made,
      items: seen,
      unsure_day: unsureDay
    } = await at.call(dryRunImport, {
      params: at.params,
      body: form as never
    });
    await at.call(commitImport, {
      params: { ...at.params, runId: made.id },
      body: { preview_fingerprint: made.preview_fingerprint, expected_version: made.version }
    });
    return { emptied: seen.map(({ emptied }) => emptied), unsureDay };
  };
  const [name] = await find('0012');
  const proven = await dated([`${name!.display_name};0012;03/04/2026;12/31/2027`]);
  expect(proven.unsureDay).toBeNull();
  expect(await find('0012')).toMatchObject([
    { valid_from: '2026-03-04', valid_to: '2027-12-31', country_code: 'SI' }
  ]);
  expect(await dated([`${name!.display_name};0012;03/04/2026;`])).toEqual({
    emptied: [['valid_to']],
    unsureDay: { written: '03/04/2026', read: '2026-04-03' }
  });
  expect(await find('0012')).toMatchObject([{ valid_to: null, country_code: 'SI' }]);
  // The same table finds them again, also as spreadsheets save it.
  const again = (await look('Tabela', 'sep=;\r\n')).items.slice(0, 3);
  expect(again.map(({ outcome }) => outcome)).toEqual(['unchanged', 'unchanged', 'unchanged']);
  // Another system's number 0012 is another building, with units of its own.
  const other = (await look('Drugi program')).run;
  await at.call(commitImport, {
    params: { ...at.params, runId: other.id },
    body: { preview_fingerprint: other.preview_fingerprint, expected_version: other.version }
  });
  expect((await find('0012')).map(({ child_count: count }) => count)).toEqual([1, 1]);
});

test('what closed files say is told to nobody else, and a portfolio reaches no further than whoever answers for it', async () => {
  const [at, jelena] = [await landlord(), await landlord('jelena.peric')];
  const { params, companyId } = at;
  const whole = { name: 'Cela firma', base_currency: 'EUR', folder_id: null };
  expect((await jelena.call(createPortfolio, { body: whole })).code).toBe('FOLDER_REQUIRED');

  const drive = db().one<{ root_id: number }>(
    'SELECT root_id FROM drive_workspaces WHERE company_id = :companyId AND NOT is_system',
    { companyId }
  )!;
  const { node: closed } = await at.call(createDriveFolder, {
    params: { nodeId: String(drive.root_id) },
    body: { name: 'Uprava' }
  });
  const watch = (who: typeof at, folder_id: string | null) =>
    who.call(setDiscoveryFolder, { params, body: { folder_id } });
  const { folder: before } = await at.call(getDiscovery, { params });
  await watch(at, closed.id);
  const end = dayOf(new Date(Date.now() + 17 * dayLength).toISOString());
  await addPapers(at, {
    'Tajna polisa.pdf': [
      'Polisa osiguranja imovine',
      'Osigurani objekat: Kej oslobođenja 41, 11080 Zemun',
      `Osiguranje traje od 01.04.2026. do ${end.split('-').reverse().join('.')}.`
    ]
  });
  const told = async ({ call }: typeof at) => {
    const place = { params: { ...params, entityId: at.place('Kej 41') } };
    const { items: fields } = await call(listEntityFields, place);
    const { total_items: found } = await call(listRegisterDocuments, { params, query: { search: 'tajna' } });
    const value = fields.find(({ definition }) => definition.field_key === 'insurance.valid_until');
    const { items: deadlines } = await call(listIssues, { params, query: { view: 'deadlines' } });
    const { leaves_out: isShort = false } = await call(getCurrentReport, { params });
    const deadline = deadlines.find(({ entity_name: name }) => name === 'Kej 41')!;
    return [value!.resolution.resolved_value, found, deadline.due_at?.slice(0, 10), isShort];
  };
  expect([await told(at), await told(jelena)]).toEqual([
    [end, 1, end, false],
    [null, 0, undefined, true]
  ]);
  // Nor does a link tell it that she has sent to herself.
  const asked = async (who: typeof at) => {
    const { items } = await who.call(listIssues, { params, query: { view: 'deadlines' } });
    const { id: issueId, version: seen } = items.find(({ entity_name: name }) => name === 'Kej 41')!;
    const { upload_url: url } = await who.call(createEvidenceRequest, {
      params: { issueId },
      body: {
        expected_issue_version: seen,
        recipient_email: 'jelena@lipovgaj.example',
        recipient_name: '',
        template_key: 'new_document',
        subject: 'Nova polisa',
        message: 'Pošaljite nam novu polisu.'
      }
    });
    const { due_at: due } = await who.call(getEvidenceUpload, {
      params: { region: 'rs', token: url.split('/').at(-1)! }
    });
    return due?.slice(0, 10);
  };
  expect([await asked(at), await asked(jelena)]).toEqual([end, undefined]);
  // What was decided by it names the file, and she doesn't hear that by looking elsewhere once it is gone.
  const field = { ...params, entityId: at.place('Kej 41'), fieldKey: 'insurance.valid_until' };
  const [claim] = (await at.call(listFieldClaims, { params: field })).items;
  const { items: fields } = await at.call(listEntityFields, { params: field });
  const { resolution } = fields.find(({ definition }) => definition.field_key === field.fieldKey)!;
  await at.call(adoptFieldClaim, {
    params: field,
    body: {
      controlling_claim_id: claim!.id,
      resolution_reason: '',
      expected_version: resolution.version,
      expected_claim_version: claim!.version
    }
  });
  db().run('DELETE FROM drive_nodes WHERE id = :id', { id: Number(claim!.document_record_id) });
  // She may not have other things read there either.
  const { version, ...policy } = await jelena.call(getProcessingPolicy, { params });
  const body = { ...policy, expected_version: version };
  expect((await jelena.call(saveProcessingPolicy, { params, body })).code).toBe('SCOPE_FORBIDDEN');

  // In her own folder she answers for what is read, as long as she may see it.
  await watch(jelena, before!.id);
  await jobsDone();
  const quotes = async ({ call }: typeof at) =>
    (await call(listFieldDecisions, { params: field })).items[0]!.document_title;
  expect([await quotes(at), await quotes(jelena)]).toEqual(['Tajna polisa.pdf', '']);
  const grants = db().all<Record<string, string>>('SELECT * FROM drive_grants WHERE node_id = :id', {
    id: Number(before!.id)
  });
  const isPaused = async () => {
    await at.call(checkPortfolio, { params });
    await jobsDone();
    return (await at.call(getDiscovery, { params })).is_paused;
  };
  expect(await isPaused()).toBe(false);
  db().run('DELETE FROM drive_grants WHERE node_id = :id', { id: Number(before!.id) });
  expect(await isPaused()).toBe(true);
  await watch(at, before!.id);
  expect(await isPaused()).toBe(false);
  for (const grant of grants) db().insert('drive_grants', grant);

  // A folder that another company used to share.
  db().run(
    `UPDATE portfolios SET folder_id = (SELECT root_id FROM drive_workspaces WHERE company_id <> :companyId LIMIT 1)
     WHERE id = :portfolioId`,
    { companyId, ...params }
  );
  expect(await isPaused()).toBe(true);
  await watch(at, before!.id);
  await jobsDone();
});

test('a place finds papers only among the files that whoever has named it may see', async () => {
  const [at, jelena] = [await landlord(), await landlord('jelena.peric')];
  const { params, companyId } = at;
  const drive = db().one<{ root_id: number }>(
    'SELECT root_id FROM drive_workspaces WHERE company_id = :companyId AND NOT is_system',
    { companyId }
  )!;
  const { node: closed } = await at.call(createDriveFolder, {
    params: { nodeId: String(drive.root_id) },
    body: { name: 'Plate' }
  });
  const { folder: before } = await at.call(getDiscovery, { params });
  await at.call(setDiscoveryFolder, { params, body: { folder_id: closed.id } });
  await addPapers(at, {
    'Platni listić.pdf': ['Platni listić', 'Petar Ilić, neto zarada 95.417,00'],
    'Polisa, Savska.pdf': ['Polisa osiguranja imovine', 'Osigurani objekat: Savska 19, 11000 Beograd']
  });
  const { items } = await at.call(listEntities, { params, query: { search: 'Kej 41' } });
  const { id: _id, ...kej } = items[0]!;
  const add = async (who: typeof at, name: string, more: Partial<PortfolioEntity>) => {
    const body = { ...kej, reference: '', address_line: '', display_name: name, ...more };
    const { id } = await who.call(createEntity, { params, body });
    await jobsDone();
    return id;
  };
  const papersOf = async (id: string) =>
    (await jelena.call(listRegisterDocuments, { params, query: { entity_id: id } })).total_items;
  expect(await papersOf(await add(jelena, 'Kuća', { reference: '95.417,00' }))).toBe(0);
  expect(await papersOf(await add(jelena, 'Petar Ilić', {}))).toBe(0);
  const savska = await add(jelena, 'Savska', { address_line: 'Savska 19', city: 'Beograd' });
  expect(await papersOf(savska)).toBe(0);

  // Who sees the paper takes her building for the one that it names, and then the next papers find it, too.
  const { items: proposals } = await at.call(listEntityProposals, { params });
  const [proposal] = proposals.filter(({ display_name: name }) => name === 'Savska 19');
  await at.call(decideEntityProposal, {
    params: { ...params, proposalId: proposal!.id },
    body: { decision: 'confirm', target_entity_id: '', review_note: '', expected_version: proposal!.version }
  });
  await addPapers(at, {
    'Energetski pasoš, Savska.pdf': ['Energetski pasoš zgrade', 'Zgrada: Savska 19, 11000 Beograd']
  });
  expect(await papersOf(savska)).toBe(2);
  await at.call(setDiscoveryFolder, { params, body: { folder_id: before!.id } });
  await jobsDone();
});

test('what an outsider sends counts nowhere before a person has accepted it, whatever places it names', async () => {
  const at = await landlord();
  const issue = (await at.issueOf('Energetski pasoš', 'Magacin Pančevo'))!;
  const { upload_url: url } = await at.call(createEvidenceRequest, {
    params: { issueId: issue.id },
    body: {
      expected_issue_version: issue.version,
      recipient_email: 'jovana@stit.example',
      recipient_name: 'Jovana Perić',
      template_key: 'new_document',
      subject: 'Energetski pasoš',
      message: 'Pošaljite nam pasoš.'
    }
  });
  const { bytes } = await pdfFile([
    'Ugovor o zakupu poslovnog prostora',
    'Zakupodavac: Lipov gaj nekretnine d.o.o.',
    'Zakupac: Niko Nikolić',
    'Predmet zakupa je kancelarija 102 u zgradi Bulevar despota Stefana 12, 11000 Beograd.',
    'Zakupnina iznosi 1,00 EUR mesečno.'
  ]);
  const form = new FormData();
  form.set('file', new File([bytes as BlobPart], 'Pasoš.pdf'));
  const path = `${address()}/v1/rs/asset-assurance/evidence-request-upload/${url.split('/').at(-1)}/file`;
  expect((await fetch(path, { method: 'POST', body: form })).status).toBe(200);
  await jobsDone();
  const rent = async () => {
    const { items } = await at.call(listEntityFields, {
      params: { ...at.params, entityId: at.place('Kancelarija 102') }
    });
    return items.find(({ definition }) => definition.field_key === 'lease.rent')?.resolution.resolved_value;
  };
  expect(await rent()).toBeFalsy();
  const [proof] = (await at.call(getIssue, { params: { issueId: issue.id } })).proofs;
  expect(proof).toMatchObject({ state: 'waiting', doubt: 'other_place' });
  await at.call(decideDocumentLink, {
    params: { ...at.params, linkId: proof!.link!.id },
    body: { decision: 'confirm', review_note: '', expected_version: proof!.link!.version }
  });
  expect(await rent()).toEqual({ amount: 1, currency: 'EUR' });
  await at.call(deleteDriveNode, { params: { nodeId: proof!.document_record_id } });
  await jobsDone();
});

test('support staff see the portfolio that they were let into, without what its files say, and only for a time', async () => {
  const at = await landlord();
  const { candidates } = await at.call(getSupportAccess, { params: at.params });
  const grant = await at.call(createSupportAccess, {
    params: at.params,
    body: {
      support_user_id: candidates[0]!.id,
      content_access: false,
      export_access: true,
      reason: 'Polisa nije pročitana',
      ticket_reference: 'T-1041',
      expires_at: new Date(Date.now() + 3_600_000).toISOString()
    }
  });
  expect(grant).toMatchObject({ export_access: false, effective_status: 'active' });
  const staff = await person('operator', 'Lipov gaj');
  expect((await staff.call(listPortfolios)).items).toMatchObject([{ can_export: false, has_drive: false }]);
  const { items } = await staff.call(listRegisterDocuments, { params: at.params });
  expect(new Set(items.map(({ title }) => title))).toEqual(new Set(['']));
  const links = await staff.call(listDocumentLinks, { params: at.params, query: { state: 'proposed' } });
  expect(links.items.every(({ quoted_text: quote }) => quote === '')).toBe(true);
  db().run('UPDATE portfolio_grants SET content_access = 1, export_access = 1 WHERE grant_id = :id', {
    id: grant.id
  });
  const read = (await staff.call(listRegisterDocuments, { params: at.params })).items[0]!;
  await staff.call(getDocumentContent, { params: { ...at.params, documentId: read.document_record_id } });
  await staff.call(reportPortfolioExport, { params: at.params, body: { content: 'documents' } });
  await at.call(reportPortfolioExport, { params: at.params, body: { content: 'tasks' } });
  writeCollected(db());
  await at.call(revokeSupportAccess, {
    params: { ...at.params, grantId: grant.id },
    body: { expected_version: grant.version }
  });
  const { audit } = await at.call(getSupportAccess, { params: at.params });
  expect(audit.map(({ action, subject }) => `${action} ${subject}`.trim()).sort()).toEqual([
    'exported documents',
    'granted',
    'opened',
    `read ${read.title}`,
    'revoked'
  ]);
  expect((await staff.call(getPortfolio, { params: at.params })).code).toBe('FORBIDDEN');
});

test('nobody gets anything of another company’s portfolio', async () => {
  const { portfolioId } = await landlord();
  const milica = await person('milica.saric', 'Sava Oprema');
  expect((await milica.call(listPortfolios)).items).toEqual([]);
  expect((await milica.call(getPortfolioOverview, { params: { portfolioId } })).code).toBe('NOT_FOUND');
  const stranger = callWith({});
  expect((await stranger('GET', `/company/${milica.companyId}/asset-assurance/portfolios`)).status).toBe(401);
});

test('a building says what its list of documents shows, also of those that it shares with another one', async () => {
  const at = await landlord();
  const { params } = at;
  const expectTrue = async () => {
    const { building_readiness: buildings } = await at.call(getPortfolioOverview, { params });
    const states = await Promise.all(
      buildings.map(async ({ id }) => {
        const count = async (state?: 'failed' | 'needs_review') =>
          (
            await at.call(listRegisterDocuments, {
              params,
              query: { entity_id: id, ...(state && { state }) }
            })
          ).total_items;
        if ((await count()) === 0) return 'none';
        if ((await count('failed')) > 0) return 'failed';
        return (await count('needs_review')) > 0 ? 'needsReview' : 'reviewed';
      })
    );
    expect(buildings.map(({ state }) => state)).toEqual(states);
    return states.filter((state) => state === 'needsReview').length;
  };
  const waiting = await expectTrue();
  const { items } = await at.call(listDocumentLinks, { params, query: { state: 'proposed' } });
  const ofOnePlace = [...Map.groupBy(items, (link) => link.document_record_id).values()];
  const [link] = ofOnePlace.find((links) => links.length === 1)!;
  const { id: linkId, version, document_record_id: documentId } = link!;
  const body = { entity_id: at.place('Kej 41') };
  await at.call(linkDocument, { params: { ...params, documentId }, body });
  expect(await expectTrue()).toBe(waiting + 1);
  await at.call(decideDocumentLink, {
    params: { ...params, linkId },
    body: { decision: 'confirm', review_note: '', expected_version: version }
  });
  expect(await expectTrue()).toBeLessThanOrEqual(waiting);

  // A paper in the trash waits for nobody.
  const readProposed = () => at.call(listDocumentLinks, { params, query: { state: 'proposed' } });
  const [left] = (await readProposed()).items;
  await at.call(deleteDriveNode, { params: { nodeId: left!.document_record_id } });
  const after = await readProposed();
  expect(after.total).toBe(after.items.length);
});

test.each([
  ['by the same names', {}],
  ['by a closer name', { name: 'Polisa osiguranja imovine', aliasesText: '' }]
])('whoever adds a kind of papers that is there already, %s, misses none of them', async (how, names) => {
  const at = await landlord();
  const { params } = at;
  // Beside a policy that lasts longer: each is read anew for itself, and its task must outlive that.
  await addPapers(at, {
    [`Polisa ${how}.pdf`]: [
      'Polisa osiguranja imovine',
      'Osigurani objekat: Glavna 22, 11080 Zemun',
      `Važi do: ${day(5)}`
    ]
  });
  const readOpen = async () => (await at.issues('open')).map(({ id, issue_type: type }) => `${id} ${type}`);
  const before = await readOpen();
  const { document_types, legal_entities, revision } = await at.call(getPortfolioConfiguration, { params });
  const configuration = {
    legal_entities,
    document_types: [...document_types, { ...document_types[0]!, ...names, key: 'insurance_2' }]
  };
  const saved = await at.call(savePortfolioConfiguration, {
    params,
    body: { configuration, expected_revision: revision }
  });
  await at.call(publishPortfolioConfiguration, { params, body: { expected_revision: saved.revision } });
  await jobsDone();
  const { items } = await at.call(listRegisterDocuments, { params, query: { category: 'insurance_2' } });
  expect(items.length).toBeGreaterThan(0);
  expect(await readOpen()).toEqual(before);
});

test('a unit has one rent, and its contract goes over to the lease of its tenant', async () => {
  const at = await landlord();
  const { params } = at;
  await addPapers(at, {
    'Zakup, 3.pdf': [
      'Ugovor o zakupu stana',
      'Zakupac: Milene Obradov',
      'Predmet zakupa je stan broj 3 u zgradi Kej oslobođenja 41, 11080 Zemun.',
      'Zakupnina iznosi 385,00 EUR mesečno.'
    ]
  });
  const { items: proposals } = await at.call(listEntityProposals, { params });
  const flat = proposals.find(({ display_name: name }) => name === 'Stan broj 3')!;
  const rents = async () => {
    const { buildings } = await at.call(getCurrentReport, { params });
    const {
      rent,
      unknown_rents: unknown,
      leased_units: leased
    } = buildings.find(({ name }) => name === 'Kej 41')!;
    return { sum: Number(rent.find(({ currency }) => currency === 'EUR')?.amount ?? 0), unknown, leased };
  };
  await at.call(decideEntityProposal, {
    params: { ...params, proposalId: flat.id },
    body: { decision: 'confirm', target_entity_id: '', review_note: '', expected_version: flat.version }
  });
  await jobsDone();
  const before = await rents();
  const { items } = await at.call(listEntities, { params, query: { search: 'Stan broj 3' } });
  const { id: parent_id, ...facts } = items[0]!;
  const add = (display_name: string) =>
    at.call(createEntity, { params, body: { ...facts, entity_type: 'lease', parent_id, display_name } });
  // Nobody knows yet what another one pays.
  await add('Petar Lukić');
  expect(await rents()).toEqual(before);
  const { id: entityId } = await add('Milena Obradov');
  await jobsDone();
  expect(await rents()).toMatchObject({ sum: before.sum, leased: before.leased });
  const { items: fields } = await at.call(listEntityFields, { params: { ...params, entityId } });
  const rent = fields.find(({ definition }) => definition.field_key === 'lease.rent');
  expect(rent?.resolution.resolved_value).toEqual({ amount: 385, currency: 'EUR' });
  expect(await at.issueOf('Ugovor o zakupu', 'Milena Obradov')).toBeUndefined();
});
