/*
 * Gives the portfolio's pages a function for each request, which hands a contract endpoint to
 * apiClient.call with its params and, where needed, query, body, files and signal. Readings with
 * filters take them in one object with the sending options, and split parts the two; keyed joins a
 * change's body and its operation key. Nothing is remembered here, so the caller has to keep the
 * key of a wish and pass the same one when trying again. Results and failures go back to the
 * caller as they come.
 */
import {
  createEntity,
  createPortfolio,
  getEntityTree,
  getPortfolio,
  getPortfolioOverview,
  getPortfolioSnapshot,
  listEntities,
  listPortfolios,
  moveEntity,
  updateEntity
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
  listLinkHistory,
  listProcessingPages,
  listProcessingRuns,
  listRegisterDocuments,
  listRenewals,
  listSourceFiles,
  reportPortfolioExport,
  setDiscoveryFolder,
  setDocumentFamily,
  setDocumentType,
  type ExportContent
} from '#contract/assurance-documents.ts';
import {
  commitImport,
  dryRunImport,
  inspectImport,
  listImportItems,
  type ImportItem
} from '#contract/assurance-imports.ts';
import {
  assignIssue,
  assignIssues,
  cancelEvidenceRequest,
  cancelIssueReminder,
  commentIssue,
  createEvidenceRequest,
  createTask,
  getIssue,
  listIssues,
  recheckIssue,
  resolveIssue,
  scheduleIssueReminder,
  uploadIssueEvidence,
  waiveIssue
} from '#contract/assurance-issues.ts';
import {
  applyRulebook,
  discardRulebook,
  listRulebooks,
  saveRulebookDraft
} from '#contract/assurance-rulebooks.ts';
import {
  createPresetRole,
  createSupportAccess,
  deleteReport,
  getCurrentReport,
  getPortfolioConfiguration,
  getProcessingPolicy,
  getReport,
  getSupportAccess,
  listAccessPresets,
  listReports,
  previewPortfolioConfiguration,
  publishPortfolioConfiguration,
  revokeSupportAccess,
  savePortfolioConfiguration,
  saveProcessingPolicy,
  saveReport
} from '#contract/assurance-settings.ts';
import {
  adoptFieldClaim,
  createFieldClaim,
  getEntityDossier,
  listEntityFields,
  listFieldClaims,
  listFieldDecisions,
  listPropertyUnits,
  listReviewValues,
  resolveField
} from '#contract/assurance-values.ts';
import type { Body, Query } from '#contract/endpoint.ts';
import { apiClient } from '#core/http.ts';

/**
 * The company reaches the service only through calls that put it among their params, such as
 * portfolios, entities and rulebooks.
 */
type Options = { signal?: AbortSignal; companyId?: string };
/** Its operation key travels in the body. */
type Sent<E> = Omit<Body<E>, 'operation_id'>;
/**
 * The endpoint's own filters and the sending options lie side by side in one object, which split
 * takes apart again.
 */
type Asked<E> = Query<E> & Options;

/** Names one wish, so that after a lost answer trying again does nothing twice. */
export const operationKey = (prefix: string) => `${prefix}-${crypto.randomUUID()}`;

/**
 * The key is written last, so it wins over an operation_id that slipped into the body. The
 * caller's object isn't changed.
 */
const keyed = <Content extends object>(body: Content, key: string) => ({ ...body, operation_id: key });
/** What a call is asked for, and how it is sent. */
const split = <Given extends Options>({ signal, companyId, ...query }: Given) => ({
  query,
  signal,
  companyId
});

/** All that the portfolio's pages ask of the service. A change takes its operation key after its body. */
export const assetAssuranceClient = {
  // No portfolio is named; the company is the only param.
  portfolios: ({ signal, companyId }: Options = {}) =>
    apiClient.call(listPortfolios, { params: { companyId }, signal }),
  portfolio: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getPortfolio, { params: { portfolioId }, signal }),
  // Without params, as there is no portfolio yet that could be named.
  createPortfolio: (body: Sent<typeof createPortfolio>, key: string) =>
    apiClient.call(createPortfolio, { body: keyed(body, key) }),
  overview: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getPortfolioOverview, { params: { portfolioId }, signal }),
  snapshot: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getPortfolioSnapshot, { params: { portfolioId }, signal }),

  // The company has to leave the query and go among the params, which is why split hands it out
  // separately.
  entities: (portfolioId: string, options: Asked<typeof listEntities> = {}) => {
    const { query, signal, companyId } = split(options);
    return apiClient.call(listEntities, { params: { portfolioId, companyId }, query, signal });
  },
  // Only the filters and the signal are passed on; the portfolio alone says whose tree is meant.
  entityTree: (portfolioId: string, options: Asked<typeof getEntityTree> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(getEntityTree, { params: { portfolioId }, query, signal });
  },
  // Both ids are plain strings, so the compiler doesn't notice if they are swapped. The portfolio
  // comes first wherever both are asked for.
  entityDossier: (portfolioId: string, entityId: string, options: Asked<typeof getEntityDossier> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(getEntityDossier, { params: { portfolioId, entityId }, query, signal });
  },
  // Takes the company among its params beside the two ids, unlike entityDossier.
  propertyUnits: (portfolioId: string, entityId: string, options: Asked<typeof listPropertyUnits> = {}) => {
    const { query, signal, companyId } = split(options);
    return apiClient.call(listPropertyUnits, { params: { portfolioId, entityId, companyId }, query, signal });
  },
  // Sent leaves operation_id out of the body's type, so the key has to come as an argument of its
  // own.
  createEntity: (portfolioId: string, body: Sent<typeof createEntity>, key: string) =>
    apiClient.call(createEntity, { params: { portfolioId }, body: keyed(body, key) }),
  // The entity is named in the params; the body holds the change and the key.
  updateEntity: (portfolioId: string, entityId: string, body: Sent<typeof updateEntity>, key: string) =>
    apiClient.call(updateEntity, { params: { portfolioId, entityId }, body: keyed(body, key) }),
  moveEntity: (portfolioId: string, entityId: string, body: Sent<typeof moveEntity>, key: string) =>
    apiClient.call(moveEntity, { params: { portfolioId, entityId }, body: keyed(body, key) }),

  // Filters are those of the endpoint's own query type, so a new one in the contract can be used
  // here without a change.
  documentRegister: (portfolioId: string, options: Asked<typeof listRegisterDocuments> = {}) => {
    const { query, signal, companyId } = split(options);
    return apiClient.call(listRegisterDocuments, { params: { portfolioId, companyId }, query, signal });
  },
  registerDocument: (portfolioId: string, documentId: string, { signal }: Options = {}) =>
    apiClient.call(getRegisterDocument, { params: { portfolioId, documentId }, signal }),
  // Sends no operation key, so nothing marks a repeated call as the same one.
  reportExport: (portfolioId: string, content: ExportContent) =>
    apiClient.call(reportPortfolioExport, { params: { portfolioId }, body: { content } }),
  // Filters go into the query even though a single document is asked for.
  documentContent: (
    portfolioId: string,
    documentId: string,
    options: Asked<typeof getDocumentContent> = {}
  ) => {
    const { query, signal } = split(options);
    return apiClient.call(getDocumentContent, { params: { portfolioId, documentId }, query, signal });
  },
  // The type is changed for one document within one portfolio, hence both ids in the params.
  setDocumentType: (
    portfolioId: string,
    documentId: string,
    body: Sent<typeof setDocumentType>,
    key: string
  ) => apiClient.call(setDocumentType, { params: { portfolioId, documentId }, body: keyed(body, key) }),
  linkDocument: (portfolioId: string, documentId: string, body: Sent<typeof linkDocument>, key: string) =>
    apiClient.call(linkDocument, { params: { portfolioId, documentId }, body: keyed(body, key) }),
  setDocumentFamily: (
    portfolioId: string,
    documentId: string,
    body: Sent<typeof setDocumentFamily>,
    key: string
  ) => apiClient.call(setDocumentFamily, { params: { portfolioId, documentId }, body: keyed(body, key) }),
  // Tells of one document, while documentLinks below asks across the portfolio.
  linkHistory: (portfolioId: string, documentId: string, options: Asked<typeof listLinkHistory> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(listLinkHistory, { params: { portfolioId, documentId }, query, signal });
  },
  // The options have no default, so a caller can't leave them out as in linkHistory.
  documentLinks: (portfolioId: string, options: Asked<typeof listDocumentLinks>) => {
    const { query, signal } = split(options);
    return apiClient.call(listDocumentLinks, { params: { portfolioId }, query, signal });
  },
  // Named by the link's id; the document isn't passed.
  decideDocumentLink: (
    portfolioId: string,
    linkId: string,
    body: Sent<typeof decideDocumentLink>,
    key: string
  ) => apiClient.call(decideDocumentLink, { params: { portfolioId, linkId }, body: keyed(body, key) }),
  // Takes no filters, so the signal is picked from the options directly and split isn't needed.
  entityProposals: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(listEntityProposals, { params: { portfolioId }, signal }),
  decideEntityProposal: (
    portfolioId: string,
    proposalId: string,
    body: Sent<typeof decideEntityProposal>,
    key: string
  ) => apiClient.call(decideEntityProposal, { params: { portfolioId, proposalId }, body: keyed(body, key) }),
  renewals: (portfolioId: string, options: Asked<typeof listRenewals> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(listRenewals, { params: { portfolioId }, query, signal });
  },
  // A decision is a change like any other: the same key has to go with a second try.
  decideRenewal: (portfolioId: string, renewalId: string, body: Sent<typeof decideRenewal>, key: string) =>
    apiClient.call(decideRenewal, { params: { portfolioId, renewalId }, body: keyed(body, key) }),

  discovery: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getDiscovery, { params: { portfolioId }, signal }),
  // A null folder is passed on as the value of folder_id and isn't dropped here. No operation key
  // goes along.
  setDiscoveryFolder: (portfolioId: string, folderId: string | null) =>
    apiClient.call(setDiscoveryFolder, { params: { portfolioId }, body: { folder_id: folderId } }),
  // Neither body nor key is sent, and the call can't be cancelled through its arguments.
  check: (portfolioId: string) => apiClient.call(checkPortfolio, { params: { portfolioId } }),
  // Calls listSourceFiles, with its filters in the query.
  sourceInventory: (portfolioId: string, options: Asked<typeof listSourceFiles> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(listSourceFiles, { params: { portfolioId }, query, signal });
  },
  processingRuns: (portfolioId: string, options: Asked<typeof listProcessingRuns> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(listProcessingRuns, { params: { portfolioId }, query, signal });
  },
  // Read in parts: { afterPage: 20, limit: 10 } is sent as after_page 20 and limit 10. No signal
  // is taken here, unlike in importItems.
  processingPageOutcomes: (
    portfolioId: string,
    runId: string,
    { afterPage, limit }: { afterPage?: number; limit?: number } = {}
  ) =>
    apiClient.call(listProcessingPages, {
      params: { portfolioId, runId },
      query: { after_page: afterPage, limit }
    }),

  // Gives the fields of one entity; the calls that follow add a fieldKey to name one of them.
  entityFields: (portfolioId: string, entityId: string, { signal }: Options = {}) =>
    apiClient.call(listEntityFields, { params: { portfolioId, entityId }, signal }),
  // A field is named by portfolio, entity and key together. All three are strings, so their order
  // has to be watched.
  fieldClaims: (portfolioId: string, entityId: string, fieldKey: string, { signal }: Options = {}) =>
    apiClient.call(listFieldClaims, { params: { portfolioId, entityId, fieldKey }, signal }),
  fieldDecisions: (portfolioId: string, entityId: string, fieldKey: string, { signal }: Options = {}) =>
    apiClient.call(listFieldDecisions, { params: { portfolioId, entityId, fieldKey }, signal }),
  // Five arguments, of which the last is the operation key; fieldKey names the field and goes into
  // the params.
  createFieldClaim: (
    portfolioId: string,
    entityId: string,
    fieldKey: string,
    body: Sent<typeof createFieldClaim>,
    key: string
  ) =>
    apiClient.call(createFieldClaim, { params: { portfolioId, entityId, fieldKey }, body: keyed(body, key) }),
  // Which claim is meant isn't among the params, so only the body can tell it.
  adoptFieldClaim: (
    portfolioId: string,
    entityId: string,
    fieldKey: string,
    body: Sent<typeof adoptFieldClaim>,
    key: string
  ) =>
    apiClient.call(adoptFieldClaim, { params: { portfolioId, entityId, fieldKey }, body: keyed(body, key) }),
  // Works on the field as a whole, with the same three params as the claims above.
  resolveField: (
    portfolioId: string,
    entityId: string,
    fieldKey: string,
    body: Sent<typeof resolveField>,
    key: string
  ) => apiClient.call(resolveField, { params: { portfolioId, entityId, fieldKey }, body: keyed(body, key) }),
  // Asks across the portfolio and names no entity in its params.
  reviewValues: (portfolioId: string, options: Asked<typeof listReviewValues> = {}) => {
    const { query, signal } = split(options);
    return apiClient.call(listReviewValues, { params: { portfolioId }, query, signal });
  },

  // The options must be given, and the company among them is passed on.
  dailyIssues: (portfolioId: string, options: Asked<typeof listIssues>) => {
    const { query, signal, companyId } = split(options);
    return apiClient.call(listIssues, { params: { portfolioId, companyId }, query, signal });
  },
  // An issue is named by its id alone, without its portfolio. The calls on a single issue below do
  // the same.
  issue: (issueId: string, { signal }: Options = {}) =>
    apiClient.call(getIssue, { params: { issueId }, signal }),
  // Named by the portfolio, since the issue has no id before it is made.
  createTask: (portfolioId: string, body: Sent<typeof createTask>, key: string) =>
    apiClient.call(createTask, { params: { portfolioId }, body: keyed(body, key) }),
  // The params name only the portfolio, where assignIssue names one issue.
  bulkAssignIssues: (portfolioId: string, body: Sent<typeof assignIssues>, key: string) =>
    apiClient.call(assignIssues, { params: { portfolioId }, body: keyed(body, key) }),
  assignIssue: (issueId: string, body: Sent<typeof assignIssue>, key: string) =>
    apiClient.call(assignIssue, { params: { issueId }, body: keyed(body, key) }),
  resolveIssue: (issueId: string, body: Sent<typeof resolveIssue>, key: string) =>
    apiClient.call(resolveIssue, { params: { issueId }, body: keyed(body, key) }),
  waiveIssue: (issueId: string, body: Sent<typeof waiveIssue>, key: string) =>
    apiClient.call(waiveIssue, { params: { issueId }, body: keyed(body, key) }),
  commentIssue: (issueId: string, body: Sent<typeof commentIssue>, key: string) =>
    apiClient.call(commentIssue, { params: { issueId }, body: keyed(body, key) }),
  // Has nothing to tell but its key: keyed({}, key) gives { operation_id: key }.
  recheckIssue: (issueId: string, key: string) =>
    apiClient.call(recheckIssue, { params: { issueId }, body: keyed({}, key) }),
  scheduleIssueReminder: (issueId: string, body: Sent<typeof scheduleIssueReminder>, key: string) =>
    apiClient.call(scheduleIssueReminder, { params: { issueId }, body: keyed(body, key) }),
  // The reminder is named beside its issue, and a body is still required, unlike in
  // cancelEvidenceRequest.
  cancelIssueReminder: (
    issueId: string,
    reminderId: string,
    body: Sent<typeof cancelIssueReminder>,
    key: string
  ) => apiClient.call(cancelIssueReminder, { params: { issueId, reminderId }, body: keyed(body, key) }),
  createEvidenceRequest: (issueId: string, body: Sent<typeof createEvidenceRequest>, key: string) =>
    apiClient.call(createEvidenceRequest, { params: { issueId }, body: keyed(body, key) }),
  // Issue and request are both in the params, so the body holds the key alone.
  cancelEvidenceRequest: (issueId: string, requestId: string, key: string) =>
    apiClient.call(cancelEvidenceRequest, { params: { issueId, requestId }, body: keyed({}, key) }),
  // The body is put together by hand, because the version goes out as expected_version. The file
  // travels apart from it, under files.
  uploadIssueEvidence: (issueId: string, file: File, version: number, key: string) =>
    apiClient.call(uploadIssueEvidence, {
      params: { issueId },
      body: { expected_version: version, operation_id: key },
      files: { file }
    }),

  // Rulebooks are listed by company and not by portfolio.
  rulebooks: ({ signal, companyId }: Options = {}) =>
    apiClient.call(listRulebooks, { params: { companyId }, signal }),
  // No id is among the params, so a draft is told apart only by what its body says.
  saveRulebookDraft: (body: Sent<typeof saveRulebookDraft>, key: string) =>
    apiClient.call(saveRulebookDraft, { body: keyed(body, key) }),
  // The revision goes out as expected_revision beside the key, so the caller has to know which one
  // it applies.
  applyRulebook: (rulebookId: string, revision: number, key: string) =>
    apiClient.call(applyRulebook, {
      params: { rulebookId },
      body: { expected_revision: revision, operation_id: key }
    }),
  // Takes neither a revision nor a key, unlike applyRulebook.
  discardRulebook: (rulebookId: string) => apiClient.call(discardRulebook, { params: { rulebookId } }),

  // Sends the file itself with the name of its source system, and can be cancelled during the
  // upload.
  inspectImport: (portfolioId: string, file: File, sourceSystem: string, { signal }: Options = {}) =>
    apiClient.call(inspectImport, {
      params: { portfolioId },
      body: { source_system: sourceSystem },
      files: { file },
      signal
    }),
  // No id of an earlier inspection is passed, so the file has to be given again. The mapping goes
  // as JSON text in a single body field: { Naziv: 'name' } becomes {"Naziv":"name"}.
  dryRunImport: (
    portfolioId: string,
    file: File,
    sourceSystem: string,
    mapping: Record<string, string>,
    { signal }: Options = {}
  ) =>
    apiClient.call(dryRunImport, {
      params: { portfolioId },
      body: { source_system: sourceSystem, mapping: JSON.stringify(mapping) },
      files: { file },
      signal
    }),
  // The run's id is enough, without a portfolio. Rows are read in parts after a given row, and
  // outcome narrows them to one kind.
  importItems: (
    runId: string,
    {
      afterRow,
      limit,
      outcome,
      signal
    }: { afterRow?: number; limit?: number; outcome?: ImportItem['outcome'] } & Options = {}
  ) =>
    apiClient.call(listImportItems, {
      params: { runId },
      query: { after_row: afterRow, limit, outcome },
      signal
    }),
  // Names the run and sends no file. A cancelled request may already have reached the service, so
  // a second try should carry the same key.
  commitImport: (
    portfolioId: string,
    runId: string,
    body: Sent<typeof commitImport>,
    key: string,
    { signal }: Options = {}
  ) => apiClient.call(commitImport, { params: { portfolioId, runId }, body: keyed(body, key), signal }),

  portfolioConfiguration: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getPortfolioConfiguration, { params: { portfolioId }, signal }),
  // Takes the endpoint's whole Body and not Sent, so anything it demands, an operation key
  // included, is up to the caller. The same holds for publishing and previewing below.
  savePortfolioConfiguration: (
    portfolioId: string,
    body: Body<typeof savePortfolioConfiguration>,
    { signal }: Options = {}
  ) => apiClient.call(savePortfolioConfiguration, { params: { portfolioId }, body, signal }),
  // No key argument reminds the caller here, and the signal can cancel the call like that of any
  // reading.
  publishPortfolioConfiguration: (
    portfolioId: string,
    body: Body<typeof publishPortfolioConfiguration>,
    { signal }: Options = {}
  ) => apiClient.call(publishPortfolioConfiguration, { params: { portfolioId }, body, signal }),
  // Sends a body as a change does, since the configuration to preview comes from the caller.
  previewPortfolioConfiguration: (
    portfolioId: string,
    body: Body<typeof previewPortfolioConfiguration>,
    { signal }: Options = {}
  ) => apiClient.call(previewPortfolioConfiguration, { params: { portfolioId }, body, signal }),
  processingPolicy: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getProcessingPolicy, { params: { portfolioId }, signal }),
  // Here the key is an argument of its own again, unlike in the configuration calls above.
  saveProcessingPolicy: (portfolioId: string, body: Sent<typeof saveProcessingPolicy>, key: string) =>
    apiClient.call(saveProcessingPolicy, { params: { portfolioId }, body: keyed(body, key) }),

  // Asked without params: no portfolio or company is named.
  accessPresets: ({ signal }: Options = {}) => apiClient.call(listAccessPresets, { signal }),
  // Two keys that mustn't be mixed up: presetKey says which preset is meant and goes into the
  // params, key marks the operation and goes into the body. Both are strings, so the compiler
  // wouldn't notice.
  createPresetRole: (presetKey: string, key: string) =>
    apiClient.call(createPresetRole, { params: { presetKey }, body: keyed({}, key) }),
  supportAccess: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getSupportAccess, { params: { portfolioId }, signal }),
  // The new grant has no id yet; revokeSupportAccess needs it later as grantId.
  createSupportAccess: (portfolioId: string, body: Sent<typeof createSupportAccess>, key: string) =>
    apiClient.call(createSupportAccess, { params: { portfolioId }, body: keyed(body, key) }),
  revokeSupportAccess: (
    portfolioId: string,
    grantId: string,
    body: Sent<typeof revokeSupportAccess>,
    key: string
  ) => apiClient.call(revokeSupportAccess, { params: { portfolioId, grantId }, body: keyed(body, key) }),

  // Needs no report id, while report below asks for one by its id.
  currentReport: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(getCurrentReport, { params: { portfolioId }, signal }),
  reports: (portfolioId: string, { signal }: Options = {}) =>
    apiClient.call(listReports, { params: { portfolioId }, signal }),
  report: (portfolioId: string, reportId: string, { signal }: Options = {}) =>
    apiClient.call(getReport, { params: { portfolioId, reportId }, signal }),
  // Only the portfolio and the key are sent, so what the report holds isn't taken from the page.
  saveReport: (portfolioId: string, key: string) =>
    apiClient.call(saveReport, { params: { portfolioId }, body: keyed({}, key) }),
  // Goes without a key; the report's id says all that is needed.
  deleteReport: (portfolioId: string, reportId: string) =>
    apiClient.call(deleteReport, { params: { portfolioId, reportId } })
};
