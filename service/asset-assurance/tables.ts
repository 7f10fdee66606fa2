import { defineStep } from '../core/database.ts';
import '../company/tables.ts';
import '../drive/tables.ts';

/*
 * What a file says is kept once, with the file. It is true of each place that the file is linked with, so a link that is
 * confirmed or withdrawn changes the values of a place without anything being read again. `portfolio_fields` has what
 * counts for a place, and what a person has decided there outlives the file.
 */
defineStep(
  '2027-01-01 portfolios: places, papers and what they prove',
  `CREATE TABLE portfolios (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, country_code TEXT NOT NULL, base_currency TEXT NOT NULL,
     -- The watched folder; without one all drives of the company are.
     folder_id INTEGER,
     -- Kinds of documents: those in force, and a saved draft of others.
     configuration TEXT NOT NULL, draft TEXT, revision INTEGER NOT NULL DEFAULT 1, published_at TEXT,
     policy TEXT NOT NULL, policy_version INTEGER NOT NULL DEFAULT 1,
     checked_at TEXT, created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX portfolios_by_company ON portfolios (company_id);

   CREATE TABLE portfolio_entities (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     parent_id TEXT REFERENCES portfolio_entities (id) ON DELETE CASCADE,
     -- Itself for a building.
     building_id TEXT NOT NULL,
     entity_type TEXT NOT NULL, display_name TEXT NOT NULL, sort_name TEXT NOT NULL, status TEXT NOT NULL DEFAULT 'active',
     reference TEXT NOT NULL DEFAULT '', source_system TEXT NOT NULL DEFAULT '',
     registry_reference TEXT NOT NULL DEFAULT '', unit_reference TEXT NOT NULL DEFAULT '',
     asset_class TEXT NOT NULL DEFAULT '', address_line TEXT NOT NULL DEFAULT '', postal_code TEXT NOT NULL DEFAULT '',
     city TEXT NOT NULL DEFAULT '', country_code TEXT NOT NULL DEFAULT '', latitude REAL, longitude REAL,
     valid_from TEXT, valid_to TEXT, search_text TEXT NOT NULL DEFAULT '', version INTEGER NOT NULL DEFAULT 1,
     -- Of a building with all that lies in it.
     documents INTEGER NOT NULL DEFAULT 0, processed INTEGER NOT NULL DEFAULT 0, failed INTEGER NOT NULL DEFAULT 0,
     waiting INTEGER NOT NULL DEFAULT 0, open_issues INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX portfolio_entities_by_name ON portfolio_entities (portfolio_id, entity_type, status, sort_name, id);
   CREATE INDEX portfolio_entities_by_parent ON portfolio_entities (parent_id, sort_name, id);
   CREATE INDEX portfolio_entities_by_building ON portfolio_entities (building_id);
   CREATE UNIQUE INDEX portfolio_entities_by_reference ON portfolio_entities (portfolio_id, reference)
     WHERE reference <> '';

   CREATE TABLE portfolio_runs (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     reason TEXT NOT NULL, status TEXT NOT NULL, started_at TEXT NOT NULL, finished_at TEXT,
     file_count INTEGER NOT NULL DEFAULT 0, failed_count INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX portfolio_runs_by_time ON portfolio_runs (portfolio_id, started_at);

   CREATE TABLE portfolio_documents (
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE, node_id INTEGER NOT NULL,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     title TEXT NOT NULL, size INTEGER NOT NULL, updated_at TEXT NOT NULL,
     -- "waiting" for its turn, "read", "failed", "unsupported", and "gone" while it lies in the trash or nowhere.
     reading TEXT NOT NULL, health_error TEXT NOT NULL DEFAULT '', content INTEGER NOT NULL DEFAULT 0,
     page_count INTEGER NOT NULL DEFAULT 0, run_id TEXT,
     category TEXT NOT NULL DEFAULT '', category_confidence REAL, is_category_decided INTEGER NOT NULL DEFAULT 0,
     -- Empty for what is no paper of the portfolio.
     state TEXT NOT NULL DEFAULT '', family TEXT NOT NULL DEFAULT '',
     search_text TEXT NOT NULL DEFAULT '', version INTEGER NOT NULL DEFAULT 1,
     PRIMARY KEY (portfolio_id, node_id)
   );
   CREATE INDEX portfolio_documents_by_node ON portfolio_documents (node_id);
   CREATE INDEX portfolio_documents_waiting ON portfolio_documents (company_id, portfolio_id) WHERE reading = 'waiting';
   CREATE INDEX portfolio_documents_by_time ON portfolio_documents (portfolio_id, updated_at, node_id);
   -- Counts and searches the whole register without reading its rows.
   CREATE INDEX portfolio_documents_in_register
     ON portfolio_documents (portfolio_id, updated_at, node_id, state, category, search_text)
     WHERE state <> '' AND reading <> 'gone';
   CREATE INDEX portfolio_documents_by_health ON portfolio_documents (portfolio_id, reading, state);
   CREATE INDEX portfolio_documents_by_family ON portfolio_documents (family) WHERE family <> '';

   CREATE TABLE portfolio_pages (
     id INTEGER PRIMARY KEY, run_id TEXT NOT NULL REFERENCES portfolio_runs (id) ON DELETE CASCADE,
     node_id INTEGER NOT NULL, number INTEGER NOT NULL, method TEXT NOT NULL, failure TEXT NOT NULL
   );
   CREATE INDEX portfolio_pages_by_run ON portfolio_pages (run_id, id);

   CREATE TABLE portfolio_links (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE, node_id INTEGER NOT NULL,
     entity_id TEXT NOT NULL REFERENCES portfolio_entities (id) ON DELETE CASCADE,
     state TEXT NOT NULL, confidence REAL, quote TEXT NOT NULL DEFAULT '', is_given INTEGER NOT NULL DEFAULT 0,
     version INTEGER NOT NULL DEFAULT 1, UNIQUE (portfolio_id, node_id, entity_id)
   );
   CREATE INDEX portfolio_links_by_entity ON portfolio_links (entity_id, state);
   CREATE INDEX portfolio_links_by_node ON portfolio_links (node_id);
   CREATE INDEX portfolio_links_proposed ON portfolio_links (portfolio_id, id) WHERE state = 'proposed';

   CREATE TABLE portfolio_link_events (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE, node_id INTEGER NOT NULL,
     at TEXT NOT NULL, entity_name TEXT NOT NULL, action TEXT NOT NULL,
     user_id TEXT REFERENCES users (id) ON DELETE SET NULL, note TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX portfolio_link_events_by_node ON portfolio_link_events (portfolio_id, node_id, id);

   CREATE TABLE portfolio_proposals (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE, node_id INTEGER NOT NULL,
     entity_type TEXT NOT NULL, parent_id TEXT REFERENCES portfolio_entities (id) ON DELETE CASCADE,
     display_name TEXT NOT NULL, unit_reference TEXT NOT NULL, address_line TEXT NOT NULL, postal_code TEXT NOT NULL,
     city TEXT NOT NULL, confidence REAL NOT NULL, quote TEXT NOT NULL, state TEXT NOT NULL DEFAULT 'proposed',
     -- What makes it the same place when another reading names it again.
     named TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1, UNIQUE (portfolio_id, node_id, named)
   );
   CREATE INDEX portfolio_proposals_waiting ON portfolio_proposals (portfolio_id) WHERE state = 'proposed';

   CREATE TABLE portfolio_values (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     -- Read in a file, or entered for one place.
     node_id INTEGER, entity_id TEXT REFERENCES portfolio_entities (id) ON DELETE CASCADE,
     field_key TEXT NOT NULL, value TEXT NOT NULL, raw_value TEXT NOT NULL, confidence REAL,
     content INTEGER, page INTEGER NOT NULL DEFAULT 0, boxes TEXT NOT NULL DEFAULT '[]', quote TEXT NOT NULL DEFAULT '',
     reason TEXT NOT NULL DEFAULT '', source_system TEXT NOT NULL DEFAULT '', run_id TEXT NOT NULL DEFAULT '',
     user_id TEXT REFERENCES users (id) ON DELETE SET NULL, observed_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX portfolio_values_by_node ON portfolio_values (portfolio_id, node_id) WHERE node_id IS NOT NULL;
   CREATE INDEX portfolio_values_by_entity ON portfolio_values (entity_id, field_key) WHERE entity_id IS NOT NULL;

   CREATE TABLE portfolio_fields (
     entity_id TEXT NOT NULL REFERENCES portfolio_entities (id) ON DELETE CASCADE, field_key TEXT NOT NULL,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     state TEXT NOT NULL, value TEXT NOT NULL DEFAULT 'null', value_id TEXT, node_id INTEGER,
     -- What a person has said, "verified" or "not_applicable", and when.
     decided TEXT NOT NULL DEFAULT '', decided_value TEXT, decided_node_id INTEGER, decided_at TEXT,
     version INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (entity_id, field_key)
   ) WITHOUT ROWID;
   CREATE INDEX portfolio_fields_to_review ON portfolio_fields (portfolio_id, state) WHERE state IN ('conflict', 'needs_review', 'provisional');

   CREATE TABLE portfolio_decisions (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     entity_id TEXT NOT NULL REFERENCES portfolio_entities (id) ON DELETE CASCADE, field_key TEXT NOT NULL,
     at TEXT NOT NULL, user_id TEXT REFERENCES users (id) ON DELETE SET NULL, state TEXT NOT NULL, value TEXT NOT NULL,
     reason TEXT NOT NULL, node_id INTEGER, document_title TEXT NOT NULL, page INTEGER NOT NULL, quote TEXT NOT NULL
   );
   CREATE INDEX portfolio_decisions_by_field ON portfolio_decisions (entity_id, field_key, id);

   CREATE TABLE portfolio_renewals (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     entity_id TEXT NOT NULL REFERENCES portfolio_entities (id) ON DELETE CASCADE,
     category TEXT NOT NULL, node_id INTEGER NOT NULL, previous_node_id INTEGER NOT NULL,
     state TEXT NOT NULL, activate_at TEXT, version INTEGER NOT NULL DEFAULT 1, UNIQUE (entity_id, node_id)
   );
   CREATE INDEX portfolio_renewals_by_time ON portfolio_renewals (portfolio_id, state, activate_at);

   CREATE TABLE rulebooks (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     book TEXT NOT NULL, name TEXT NOT NULL, country_code TEXT NOT NULL, status TEXT NOT NULL,
     number INTEGER NOT NULL, requirements TEXT NOT NULL, revision INTEGER NOT NULL DEFAULT 1,
     approved_at TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
   );
   CREATE INDEX rulebooks_by_company ON rulebooks (company_id, book, number);
   CREATE UNIQUE INDEX rulebooks_in_force ON rulebooks (book, status) WHERE status IN ('active', 'draft');

   CREATE TABLE portfolio_issues (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     entity_id TEXT REFERENCES portfolio_entities (id) ON DELETE CASCADE, building_id TEXT,
     -- What is asked for, and why it isn't fulfilled. Empty for a task that a person has made.
     requirement TEXT NOT NULL DEFAULT '', facts TEXT NOT NULL DEFAULT '',
     status TEXT NOT NULL, severity TEXT NOT NULL, issue_type TEXT NOT NULL, subject TEXT NOT NULL,
     subject_key TEXT NOT NULL DEFAULT '', is_blocking INTEGER NOT NULL DEFAULT 0, description TEXT NOT NULL DEFAULT '',
     owner_id TEXT REFERENCES users (id) ON DELETE SET NULL, due_at TEXT,
     verification TEXT NOT NULL DEFAULT '', node_id INTEGER, content INTEGER, page INTEGER NOT NULL DEFAULT 0,
     boxes TEXT NOT NULL DEFAULT '[]', quote TEXT NOT NULL DEFAULT '', resolution_code TEXT NOT NULL DEFAULT '',
     created_at TEXT NOT NULL, closed_at TEXT, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE UNIQUE INDEX portfolio_issues_open ON portfolio_issues (entity_id, requirement)
     WHERE closed_at IS NULL AND requirement <> '';
   CREATE INDEX portfolio_issues_by_entity ON portfolio_issues (entity_id, requirement);
   CREATE INDEX portfolio_issues_in_order ON portfolio_issues (portfolio_id, coalesce(due_at, '9'), severity, id)
     WHERE closed_at IS NULL;
   CREATE INDEX portfolio_issues_by_type ON portfolio_issues (portfolio_id, issue_type) WHERE closed_at IS NULL;
   CREATE INDEX portfolio_issues_closed ON portfolio_issues (portfolio_id, closed_at, id) WHERE closed_at IS NOT NULL;
   CREATE INDEX portfolio_issues_by_building ON portfolio_issues (building_id) WHERE closed_at IS NULL;
   CREATE INDEX portfolio_issues_by_owner ON portfolio_issues (owner_id) WHERE closed_at IS NULL;

   CREATE TABLE issue_events (
     id TEXT PRIMARY KEY, issue_id TEXT NOT NULL REFERENCES portfolio_issues (id) ON DELETE CASCADE,
     at TEXT NOT NULL, user_id TEXT REFERENCES users (id) ON DELETE SET NULL, action TEXT NOT NULL, comment TEXT NOT NULL
   );
   CREATE INDEX issue_events_by_issue ON issue_events (issue_id, id);
   CREATE TABLE issue_reminders (
     id TEXT PRIMARY KEY, issue_id TEXT NOT NULL REFERENCES portfolio_issues (id) ON DELETE CASCADE,
     remind_at TEXT NOT NULL, recipients TEXT NOT NULL, created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX issue_reminders_by_issue ON issue_reminders (issue_id, remind_at);
   CREATE TABLE issue_proofs (
     issue_id TEXT NOT NULL REFERENCES portfolio_issues (id) ON DELETE CASCADE, node_id INTEGER NOT NULL,
     at TEXT NOT NULL, sender TEXT NOT NULL, state TEXT NOT NULL, PRIMARY KEY (issue_id, node_id)
   ) WITHOUT ROWID;
   CREATE INDEX issue_proofs_by_node ON issue_proofs (node_id);
   CREATE TABLE evidence_requests (
     id TEXT PRIMARY KEY, issue_id TEXT NOT NULL REFERENCES portfolio_issues (id) ON DELETE CASCADE,
     recipient_email TEXT NOT NULL, recipient_name TEXT NOT NULL, subject TEXT NOT NULL, message TEXT NOT NULL,
     status TEXT NOT NULL, created_by TEXT REFERENCES users (id) ON DELETE SET NULL, created_at TEXT NOT NULL,
     received_at TEXT, received_file TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX evidence_requests_by_issue ON evidence_requests (issue_id, created_at);`
);

defineStep(
  '2027-01-01 portfolios: tables of others are taken in, and support staff let in',
  `CREATE TABLE portfolio_imports (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     status TEXT NOT NULL, source_system TEXT NOT NULL, file_name TEXT NOT NULL, fingerprint TEXT NOT NULL,
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL, created_at TEXT NOT NULL, completed_at TEXT,
     version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX portfolio_imports_by_time ON portfolio_imports (portfolio_id, created_at);
   CREATE TABLE portfolio_import_rows (
     import_id TEXT NOT NULL REFERENCES portfolio_imports (id) ON DELETE CASCADE, number INTEGER NOT NULL,
     -- Buildings come before what lies in them.
     step INTEGER NOT NULL, outcome TEXT NOT NULL, error TEXT NOT NULL, contents TEXT NOT NULL,
     is_done INTEGER NOT NULL DEFAULT 0, PRIMARY KEY (import_id, number)
   ) WITHOUT ROWID;
   CREATE INDEX portfolio_import_rows_waiting ON portfolio_import_rows (import_id, step, number) WHERE is_done = 0;

   CREATE TABLE portfolio_reports (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     name TEXT NOT NULL, figures TEXT NOT NULL, created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL
   );
   CREATE INDEX portfolio_reports_by_time ON portfolio_reports (portfolio_id, created_at);

   -- A grant lets its user into the company as far as "support_grants" says; this one says where he may look there.
   CREATE TABLE portfolio_grants (
     grant_id TEXT PRIMARY KEY REFERENCES support_grants (id) ON DELETE CASCADE,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     portfolio_id TEXT NOT NULL REFERENCES portfolios (id) ON DELETE CASCADE,
     content_access INTEGER NOT NULL, export_access INTEGER NOT NULL, reason TEXT NOT NULL, ticket_reference TEXT NOT NULL,
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL, created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX portfolio_grants_by_portfolio ON portfolio_grants (portfolio_id, created_at);
   CREATE TABLE portfolio_grant_events (
     id TEXT PRIMARY KEY, grant_id TEXT NOT NULL REFERENCES portfolio_grants (grant_id) ON DELETE CASCADE,
     at TEXT NOT NULL, action TEXT NOT NULL, user_id TEXT REFERENCES users (id) ON DELETE SET NULL
   );
   CREATE INDEX portfolio_grant_events_by_grant ON portfolio_grant_events (grant_id, id);`
);

defineStep(
  '2027-01-01 portfolios: tasks of one day in the order of their weight',
  `DROP INDEX portfolio_issues_in_order;
   CREATE INDEX portfolio_issues_in_order
     ON portfolio_issues (portfolio_id, coalesce(due_at, '9'), instr('critical error warning info', severity), id)
     WHERE closed_at IS NULL;`
);

defineStep(
  '2027-01-01 portfolios: what people have decided outlives the archive and the trash',
  `-- With which place it went out of use, and comes back.
   ALTER TABLE portfolio_entities ADD COLUMN archived_with TEXT;
   WITH RECURSIVE taken (id, top) AS (
     SELECT e.id, NULL FROM portfolio_entities e LEFT JOIN portfolio_entities p ON p.id = e.parent_id
     WHERE e.status = 'archived' AND coalesce(p.status, 'active') = 'active'
     UNION ALL
     SELECT e.id, coalesce(top, taken.id) FROM taken JOIN portfolio_entities e ON e.parent_id = taken.id
     WHERE e.status = 'archived'
   )
   UPDATE portfolio_entities SET archived_with = top FROM taken WHERE taken.id = portfolio_entities.id;
   -- "held" or "rejected" as the renewal of the place's paper.
   ALTER TABLE portfolio_links ADD COLUMN renewal_decision TEXT NOT NULL DEFAULT '';
   UPDATE portfolio_links SET renewal_decision = r.state FROM portfolio_renewals r
     WHERE r.state IN ('held', 'rejected') AND r.entity_id = portfolio_links.entity_id AND r.node_id = portfolio_links.node_id;`
);

defineStep(
  '2027-01-01 portfolios: which papers change others',
  'ALTER TABLE portfolio_documents ADD COLUMN is_annex INTEGER NOT NULL DEFAULT 0;'
);

defineStep(
  '2027-01-02 portfolios: who answers for what they look through',
  `ALTER TABLE portfolios ADD COLUMN created_by TEXT REFERENCES users (id) ON DELETE SET NULL;
   -- Until somebody chooses anew where it looks.
   ALTER TABLE portfolios ADD COLUMN is_paused INTEGER NOT NULL DEFAULT 0;
   ALTER TABLE portfolios ADD COLUMN proof_folder_id INTEGER;
   -- Whoever has chosen its folder last, or has made it, as the log says. What stands nowhere came with the samples.
   UPDATE portfolios SET created_by = coalesce((
     SELECT user_id FROM audit_log
     WHERE audit_log.company_id = portfolios.company_id AND user_id IN (SELECT id FROM users) AND (
       action = 'PUT /company/:companyId/asset-assurance/portfolios/:portfolioId/discovery'
         AND instr(path, portfolios.id) > 0
       OR action = 'POST /company/:companyId/asset-assurance/portfolios' AND trim(details ->> '$.name') = portfolios.name
     ) ORDER BY at DESC LIMIT 1
   ), (
     SELECT user_id FROM members
     WHERE members.company_id = portfolios.company_id AND permissions = '["*"]' ORDER BY members.id LIMIT 1
   ));
   -- It came into being with the first file in it.
   UPDATE portfolios SET proof_folder_id = (
     SELECT folders.id FROM issue_proofs JOIN portfolio_issues ON portfolio_issues.id = issue_id
     JOIN drive_nodes files ON files.id = issue_proofs.node_id JOIN drive_nodes folders ON folders.id = files.parent_id
     WHERE portfolio_id = portfolios.id AND folders.created_at = issue_proofs.at LIMIT 1
   );`
);

defineStep(
  '2027-01-02 portfolios: of which file a history tells the name',
  `ALTER TABLE issue_events ADD COLUMN node_id INTEGER;
   UPDATE issue_events SET node_id = (
     SELECT issue_proofs.node_id FROM issue_proofs WHERE issue_proofs.issue_id = issue_events.issue_id AND issue_proofs.at = issue_events.at
   ) WHERE action IN ('evidence_added', 'evidence_received');`
);

defineStep(
  '2027-01-02 portfolios: how many files a link has brought',
  `ALTER TABLE evidence_requests ADD COLUMN file_count INTEGER NOT NULL DEFAULT 0;
   UPDATE evidence_requests SET file_count = 1 WHERE received_file <> '';`
);

defineStep(
  '2027-01-02 portfolios: two systems may use the same numbers',
  `DROP INDEX portfolio_entities_by_reference;
   CREATE UNIQUE INDEX portfolio_entities_by_reference ON portfolio_entities (portfolio_id, reference, source_system)
     WHERE reference <> '';`
);

defineStep(
  '2027-01-02 portfolios: who has named a place',
  `ALTER TABLE portfolio_entities ADD COLUMN named_by TEXT;
   CREATE INDEX portfolio_entities_by_namer ON portfolio_entities (portfolio_id, named_by) WHERE named_by IS NOT NULL;`
);

defineStep(
  '2027-01-02 portfolios: in which folder a file was found',
  `ALTER TABLE portfolio_documents ADD COLUMN found_in INTEGER;
   UPDATE portfolio_documents SET found_in = (SELECT folder_id FROM portfolios WHERE id = portfolio_id);`
);

defineStep(
  '2027-01-02 portfolios: which file support staff have opened',
  'ALTER TABLE portfolio_grant_events ADD COLUMN node_id INTEGER'
);

defineStep(
  '2027-01-08 portfolios: imports say what they empty',
  "ALTER TABLE portfolio_import_rows ADD COLUMN emptied TEXT NOT NULL DEFAULT '[]'"
);

defineStep(
  '2027-01-01 portfolios: the trail of support access names what was opened',
  "ALTER TABLE portfolio_grant_events ADD COLUMN subject TEXT NOT NULL DEFAULT ''"
);
