import { expect, test } from 'vitest';
import type { FirstSteps } from '#contract/first-steps.ts';
import { canDraftFirst, currentStep, documentActions } from './steps.ts';

const places = { configuration: '/settings', draft: '/draft', documents: '/sent' };
const beginner: FirstSteps = {
  goal: null,
  role: null,
  company_id: null,
  company_name: '',
  region: null,
  phone: '',
  configuration_done: false,
  active: false
};
const invoices = { goal: 'efakture', role: 'send' } as const;
const owner = { ...invoices, company_id: '1' };

test.each([
  ['a new user chooses', {}, places, 'choice'],
  ['then adds a company', invoices, places, 'company'],
  ['then configures it', owner, places, 'configuration'],
  ['then writes a document', { ...owner, configuration_done: true }, places, 'document'],
  ['and is done, configured or not', { ...owner, active: true }, places, 'active'],
  ['nobody is sent to settings that are not there', owner, { draft: '/draft' }, 'document'],
  ['nor to documents', { ...owner, role: 'receive' }, { documents: '/sent' }, 'active']
] as const)('%s', (_promise, progress, pages, step) => {
  expect(currentStep({ ...beginner, ...progress }, pages)).toBe(step);
});

test.each([
  ['efakture', 'send', ['createDraft'], true],
  ['efakture', 'receive', ['openDocuments'], true],
  ['eotpremnice', 'both', ['createDraft', 'openIncoming'], true],
  ['eotpremnice', 'receive', ['openIncoming'], false]
] as const)('%s, %s: the documents to begin with', (goal, role, actions, draftFirst) => {
  expect(documentActions({ goal, role, active: false })).toEqual(actions);
  expect(canDraftFirst({ goal, role })).toBe(draftFirst);
});
