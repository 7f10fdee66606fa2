import {
  getPortfolioConfiguration,
  getProcessingPolicy,
  previewPortfolioConfiguration,
  publishPortfolioConfiguration,
  savePortfolioConfiguration,
  saveProcessingPolicy,
  type ConfigurationContent,
  type ExtractionPreviewResult,
  type PortfolioConfiguration
} from '#contract/assurance-settings.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { Refusal, versionConflict } from '../core/refusal.ts';
import { inThreads } from '../core/workers.ts';
import { findNode } from '../drive/nodes.ts';
import { scansOf } from '../drive/texts.ts';
import { currentHash } from '../drive/tree.ts';
import type * as reading from './reading.ts';
import { takeOver } from './scope.ts';
import { visitIn } from './sight.ts';
import { configurationOf, findPortfolio, policyOf, type PortfolioRow } from './store.ts';
import { wordsFor } from './types.ts';
import { watchAgain } from './watching.ts';

// ---- Kinds of documents

const show = (row: PortfolioRow): PortfolioConfiguration => ({
  name: row.name,
  country_code: row.country_code,
  base_currency: row.base_currency,
  ...(row.draft === null ? configurationOf(row) : (JSON.parse(row.draft) as ConfigurationContent)),
  revision: row.revision,
  draft: row.draft === null ? null : { revision: row.revision },
  is_published: row.published_at !== null && row.draft === null,
  published_at: row.published_at
});

handle(getPortfolioConfiguration, (call) => show(findPortfolio(call)));

const hasDoubles = (keys: string[]) => new Set(keys).size < keys.length;

/** What is read by these kinds must find its way back to them. */
function refuseUnusable({ legal_entities: entities, document_types: types }: ConfigurationContent) {
  if (entities.every((entity) => !entity.trim()))
    throw new Refusal(422, 'OWNERSHIP_REQUIRED', 'The portfolio needs an owner');
  if (
    hasDoubles(types.map(({ key }) => key)) ||
    types.some(({ keypoints }) => hasDoubles(keypoints.map(({ key }) => key)))
  )
    throw new Refusal(422, 'KEY_DOUBLED', 'Two kinds or fields have the same key');
  for (const {
    retired,
    renewal_mode: mode,
    renewal_start_field: start,
    renewal_expiry_field: expiry,
    keypoints
  } of types) {
    const isDate = (key: string) =>
      keypoints.some((point) => point.key === key && point.data_type === 'date');
    if (!retired && mode === 'automatic' && !(isDate(start) && isDate(expiry)))
      throw new Refusal(
        422,
        'RENEWAL_FIELDS_REQUIRED',
        'What renews itself needs the dates of its beginning and end'
      );
  }
}

const conflict = () => new Refusal(409, 'REVISION_CONFLICT', 'Somebody else has changed this meanwhile');

handle(savePortfolioConfiguration, (call) => {
  const { db, body } = call;
  const row = findPortfolio(call);
  if (row.revision !== body.expected_revision) throw conflict();
  refuseUnusable(body.configuration);
  db.update('portfolios', row.id, { draft: JSON.stringify(body.configuration), revision: row.revision + 1 });
  return show(findPortfolio(call));
});

handle(publishPortfolioConfiguration, (call) => {
  const { db, body, now } = call;
  const row = findPortfolio(call);
  if (row.draft === null || row.revision !== body.expected_revision) throw conflict();
  // Owners alone change nothing that is read.
  const before = JSON.stringify(configurationOf(row).document_types);
  const after = (JSON.parse(row.draft) as ConfigurationContent).document_types;
  const readsOthers = JSON.stringify(after) !== before;
  db.update('portfolios', row.id, {
    configuration: row.draft,
    draft: null,
    revision: row.revision + 1,
    published_at: now,
    ...(readsOthers && takeOver(call, row))
  });
  if (readsOthers) watchAgain(db, row, 'configuration');
  return show(findPortfolio(call));
});

const { readPapers } = inThreads<typeof reading>(new URL('./reading.ts', import.meta.url), {
  forCaller: true
});

handleSlowly(previewPortfolioConfiguration, async (call) => {
  const { db, service, caller, body } = call;
  const row = findPortfolio(call);
  const types = body.configuration.document_types;
  const words = wordsFor(db, caller, { ...row, configuration: JSON.stringify(body.configuration) });
  const visit = visitIn(call, row);
  const { reads_scans } = policyOf(row);
  let unknownPages = 0;
  const items: ExtractionPreviewResult[] = [];
  for (const id of new Set(body.document_ids)) {
    const node = findNode(visit, id).row;
    const nothing = { document_record_id: id, document_type_name: '', keypoints: [] };
    const text = db.one<{ status: string }>('SELECT status FROM drive_texts WHERE node_id = :id', {
      id: node.id
    });
    if (text?.status === 'processing') {
      items.push({ ...nothing, status: 'pending_text' });
      continue;
    }
    const content = currentHash(db, node)!;
    const load = async () => ({
      name: node.name,
      file: await service.files.bytes(content.hash),
      scans: scansOf(db, node.id),
      blind: []
    });
    const [read] = await readPapers(async () => ({ files: [await load()], types, places: [], reads_scans }));
    if (!read?.isRead) {
      items.push({ ...nothing, status: 'failed' });
      continue;
    }
    unknownPages += read.pages.filter(({ method }) => method === 'none').length;
    const key = read.type?.key;
    const points = types.find((type) => type.key === key)?.keypoints ?? [];
    items.push({
      document_record_id: id,
      status: key ? 'recognised' : 'needs_review',
      ...(key && { document_type_key: key }),
      document_type_name: key ? words.typeName(key) : '',
      keypoints: points.map((point) => {
        const value = read.values.find((one) => one.key === point.key);
        return {
          label: point.label,
          value: value?.value ?? null,
          ...(value && {
            quoted_text: value.quote,
            evidence: {
              page_number: value.page,
              bounding_boxes: value.boxes,
              quoted_text: value.quote,
              content_version_id: String(node.content)
            }
          })
        };
      })
    });
  }
  return { items, summary: { unknown_page_count: unknownPages } };
});

// ---- How surely something must be read

handle(getProcessingPolicy, (call) => {
  const row = findPortfolio(call);
  return { ...policyOf(row), version: row.policy_version };
});

handle(saveProcessingPolicy, (call) => {
  const { db, body } = call;
  const row = findPortfolio(call);
  if (row.policy_version !== body.expected_version) throw versionConflict();
  const { expected_version: _version, operation_id: _operation, ...policy } = body;
  db.update('portfolios', row.id, {
    policy: JSON.stringify(policy),
    policy_version: row.policy_version + 1,
    ...takeOver(call, row)
  });
  watchAgain(db, row, 'configuration');
  return { ...policy, version: row.policy_version + 1 };
});
