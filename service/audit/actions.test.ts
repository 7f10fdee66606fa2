import { expect, test } from 'vitest';
import { actionOf } from './actions.ts';

test.each([
  ['POST /drive/nodes/batch-delete', 'deleted'],
  ['POST /drive/nodes/trash/empty', 'deleted'],
  ['POST /drive/nodes/batch-restore', 'restored'],
  ['POST /company/:companyId/ap/cases/:caseId/confirm-draft', 'approved'],
  ['POST /company/:companyId/ap/cases/:caseId/submit-approval', 'sent'],
  ['POST /document/invoice/accept-reject', 'changed'],
  ['POST /features/api-keys/:apiKeyId/revoke', 'cancelled'],
  ['DELETE /company/:companyId/arhivska-knjiga/year-locks/:year', 'changed'],
  ['POST /share/links', 'shared'],
  ['POST /share/contacts', 'created'],
  ['PATCH /share/workflows/:shareWorkflowId', 'changed'],
  ['POST /company/:companyId/accountant-delivery/items/:deliveryItemId', 'changed'],
  ['POST /company/:companyId/asset-assurance/issues/:issueId/resolution', 'changed'],
  ['POST /company/:companyId/asset-assurance/issues/:issueId/comments', 'created'],
  ['POST /company/:companyId/notes', 'created']
])('%s is called "%s"', (call, action) => {
  expect(actionOf(call)).toBe(action);
});
