/*
 * Checks the rules by which a form's triggers and scope stay in step. Most cases build a form,
 * change it through triggers or `narrowed`, and then look at the fault found or at what would be
 * sent.
 */
import { expect, test } from 'vitest';
import type { ShareTriggerType } from '#contract/share-workflows.ts';
import {
  addTrigger,
  directionsFor,
  findScopeFault,
  removeTrigger,
  startForm,
  buildShareWorkflowPayload,
  writeScope
} from './rule-form.ts';

const scope = { document_type_ids: [], folder_ids: [], invoice_types: [] };
/**
 * Triggers are added one by one because `addTrigger` narrows lists and sets the direction, which
 * `startForm` doesn't do for the triggers it is given.
 */
const formOf = (...triggers: ShareTriggerType[]) => {
  const form = startForm({ name: 'Za advokata' });
  for (const trigger of triggers) addTrigger(form, trigger);
  return form;
};

test('files go out of all folders only where somebody has said so', () => {
  const form = formOf('invoice_approved', 'file_uploaded');
  // The invoice trigger raises no fault, as adding it has set the direction to "both". The file
  // trigger has narrowed the folders, and that list is still empty.
  expect(findScopeFault(form)).toEqual({ at: 'file_uploaded', text: 'automations.faults.folders' });
  form.narrowed.folder_ids = false;
  expect(findScopeFault(form)).toBeUndefined();
});

test('whoever goes back to all of them shares all, whatever was ticked before', () => {
  // A list that already has entries starts out narrowed.
  const form = startForm({ trigger_types: ['file_uploaded'], scope: { ...scope, folder_ids: ['7'] } });
  expect(writeScope(form).folder_ids).toEqual(['7']);
  form.narrowed.folder_ids = false;
  expect(writeScope(form).folder_ids).toEqual([]);
});

test('what others issue can’t be waited for as one’s own', () => {
  const form = formOf('invoice_approved');
  form.scope.invoice_direction = 'purchase';
  addTrigger(form, 'invoice_created');
  expect(form.scope.invoice_direction).toBe('both');
  expect(directionsFor(form.trigger_types)).toEqual(['sales', 'both']);
});

test('a removed trigger takes along only what no other one needs', () => {
  const form = startForm({
    trigger_types: ['invoice_approved', 'sef_rejected', 'file_uploaded'],
    scope: { ...scope, folder_ids: ['7'], invoice_types: ['380'], invoice_direction: 'sales' }
  });
  removeTrigger(form, 'sef_rejected');
  // `invoice_approved` still looks at the invoice types, so list and direction stay.
  expect(writeScope(form)).toMatchObject({ invoice_types: ['380'], invoice_direction: 'sales' });
  removeTrigger(form, 'invoice_approved');
  // With the last invoice trigger gone, the types are emptied and the direction is left out.
  expect(writeScope(form)).toEqual({ ...scope, folder_ids: ['7'] });
});

test('a new password wins over removing the old one', () => {
  const form = { ...formOf('file_uploaded'), clear_password: true };
  expect(buildShareWorkflowPayload(form)).toMatchObject({ clear_password: true });
  // The password is trimmed first; one of spaces alone would count as none.
  const changed = buildShareWorkflowPayload({ ...form, password: ' tajna ' });
  expect(changed).toMatchObject({ password: 'tajna' });
  expect(changed).not.toHaveProperty('clear_password');
});
