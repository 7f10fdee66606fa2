import { expect, test } from 'vitest';
import {
  createEntity,
  getPortfolio,
  getPortfolioOverview,
  listEntities,
  listPortfolios,
  moveEntity,
  updateEntity,
  type PortfolioEntity
} from '#contract/asset-assurance.ts';
import {
  decideDocumentLink,
  decideEntityProposal,
  decideRenewal,
  getRegisterDocument,
  listDocumentLinks,
  listEntityProposals,
  listRegisterDocuments,
  listRenewals,
  setDocumentType
} from '#contract/assurance-documents.ts';
import { commitImport, dryRunImport, listImportItems } from '#contract/assurance-imports.ts';
import {
  assignIssues,
  createEvidenceRequest,
  getIssue,
  listIssues,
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
import { deleteDriveNode, restoreDriveNode } from '#contract/drive.ts';
import { uploadDriveFile } from '#contract/drive-files.ts';
import { writeCollected } from '../core/counting.ts';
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

test('a value that a person enters has the form of its field, and is there once', async () => {
  const at = await landlord();
  const params = { ...at.params, entityId: at.place('Kej 41'), fieldKey: 'property.area' };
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
  expect((await enter('mnogo')).code).toBe('WRONG_VALUE');
  const [first, again] = [await enter(618.5), await enter(618.5)];
  expect(again.id).toBe(first.id);

  // What he enters himself doesn't stand in the way of his decision.
  const { version } = (await at.call(listEntityFields, { params })).items.find(
    ({ definition }) => definition.field_key === params.fieldKey
  )!.resolution;
  const other = await enter(620);
  const body = {
    controlling_claim_id: other.id,
    resolution_reason: 'Premereno',
    expected_version: version,
    expected_claim_version: other.version
  };
  expect((await at.call(adoptFieldClaim, { params, body })).resolution).toMatchObject({
    state: 'verified',
    resolved_value: 620
  });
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
  const { issue: waiting, proofs } = await at.call(getIssue, { params: { issueId: issue.id } });
  expect([waiting.status, proofs.map(({ state }) => state)]).toEqual(['in_review', ['waiting']]);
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

  // Without the old one nothing is in force, until the new one may be.
  const old = db().one<{ id: number }>('SELECT previous_node_id AS id FROM portfolio_renewals')!;
  await at.call(deleteDriveNode, { params: { nodeId: String(old.id) } });
  await jobsDone();
  expect(await at.issueOf('Polisa osiguranja', renewal!.entity.display_name)).toBeDefined();
  const [waiting] = (await at.call(listRenewals, { params })).items;
  await at.call(decideRenewal, {
    params: { ...params, renewalId: waiting!.id },
    body: { decision: 'resume', expected_version: waiting!.version }
  });
  expect(await at.issueOf('Polisa osiguranja', renewal!.entity.display_name)).toBeUndefined();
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
  const look = (source: string) => {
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
    form.set('file', new File([table], 'objekti.csv'));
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
  // The same table finds them again; another system's number 0012 is another building.
  const again = (await look('Tabela')).items.slice(0, 3);
  expect(again.map(({ outcome }) => outcome)).toEqual(['unchanged', 'unchanged', 'unchanged']);
  expect((await look('Drugi program')).items[0]!.error).toBe('KEY_TAKEN');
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
  await at.call(revokeSupportAccess, {
    params: { ...at.params, grantId: grant.id },
    body: { expected_version: grant.version }
  });
  writeCollected(db());
  const { audit } = await at.call(getSupportAccess, { params: at.params });
  expect(audit.map(({ action }) => action).sort()).toEqual(['granted', 'opened', 'revoked']);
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
