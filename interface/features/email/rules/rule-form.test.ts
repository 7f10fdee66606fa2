/*
 * Checks how suggestions and stored rules become a form, at which step the editor opens, and when
 * it lets the user go on. Suggestions go through `readSuggestion` as text, while the editor gets
 * its rules and suggestions as objects. No request is made, as nothing here saves or tests a rule.
 */
import { expect, test } from 'vitest';
import type { EmailInbox } from '#contract/email-inboxes.ts';
import { RuleEditor } from './rule-editor.svelte.ts';
import { changeField, readSuggestion } from './rule-form.ts';

const condition = { field: 'from', operator: 'contains', value: 'vrsacmetal.rs' } as const;
const action = { type: 'apply_label', config: { label: 'Ponude' } } as const;
/**
 * One inbox of his own and no right to the whole company, so a form without inboxes gets
 * `['own']`.
 */
const scope = { manageable_inbox_ids: ['own'], may_manage_company: false };

test('a suggestion is taken over with what this version knows of it', () => {
  // The unknown field `size`, the `null` and the action `run_program` drop out; `notify` stays and
  // gets an empty config.
  const draft = {
    suggestion: {
      name: 'Ponude',
      conditions: [condition, { field: 'size', operator: 'contains', value: '1' }, null],
      actions: [action, { type: 'run_program' }, { type: 'notify' }]
    }
  };
  const taken = {
    name: 'Ponude',
    conditions: [condition],
    actions: [action, { type: 'notify', config: {} }]
  };
  expect(readSuggestion(JSON.stringify(draft))).toEqual(taken);
  // The suggestion may also come bare, without the `suggestion` around it, and reading it again
  // changes nothing.
  expect(readSuggestion(JSON.stringify(taken))).toEqual(taken);
  // Broken JSON, a value that is no object, and a suggestion without a list of actions.
  for (const text of ['{', 'null', '{"suggestion":{"conditions":[]}}']) {
    expect(readSuggestion(text)).toBeUndefined();
  }
});

// The number is the step: 0 lacks conditions, 1 has them but an action is incomplete, 2 leaves
// only the review.
test.each([
  ['without conditions', { conditions: [], actions: [action] }, 0],
  ['without a folder', { conditions: [condition], actions: [{ type: 'save_to_drive', config: {} }] }, 1],
  ['that is whole', { conditions: [condition], actions: [action] }, 2]
] as const)('a suggestion %s opens at the step that needs the user', (_case, suggestion, step) => {
  const editor = new RuleEditor({ scope, suggestion: structuredClone(suggestion) as never });
  expect(editor.current).toBe(step);
  expect(editor.form.inbox_ids).toEqual(['own']);
});

test('a rule whose mailbox is gone asks for another one instead of taking all', () => {
  const rule = { id: '1', version: 1, conditions: [condition], actions: [action], inbox_ids: ['gone'] };
  const editor = new RuleEditor({ scope: { ...scope, may_manage_company: true }, rule: rule as never });
  editor.inboxes = [{ id: 'other' } as EmailInbox];
  // Refused although this user may manage the company: `gone` isn't among the loaded inboxes.
  expect(editor.mayContinue('conditions')).toBe(false);
  // An empty list means all inboxes. It is fine here because the user has chosen it himself.
  editor.form.inbox_ids = [];
  expect(editor.mayContinue('conditions')).toBe(true);
});

test('whoever mends a rule that has stopped by itself switches it on, and loses nothing that waits for it', () => {
  const rule = { id: '1', version: 1, actions: [action], is_active: false, paused_reason: 'TARGET_DELETED' };
  // A reason for the pause outweighs `is_active: false`; with an empty reason, the rule stays off.
  expect(new RuleEditor({ scope, rule: rule as never }).form.is_active).toBe(true);
  expect(new RuleEditor({ scope, rule: { ...rule, paused_reason: '' } as never }).form.is_active).toBe(false);
});

test('another field keeps of a condition what fits it', () => {
  expect(changeField({ ...condition, operator: 'ends_with' }, 'subject').operator).toBe('ends_with');
  // `ends_with` doesn't fit this field, so its first operator, `equals`, steps in, and the value
  // becomes `true`.
  const withFile = changeField({ ...condition, operator: 'ends_with' }, 'has_attachment');
  expect(withFile).toEqual({ field: 'has_attachment', operator: 'equals', value: 'true' });
  // On the way back `equals` still fits and stays, but `true` was a choice and not typed text, so
  // the value is emptied.
  expect(changeField(withFile, 'subject')).toEqual({ field: 'subject', operator: 'equals', value: '' });
});
