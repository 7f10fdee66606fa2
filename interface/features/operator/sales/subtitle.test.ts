import { expect, test } from 'vitest';
import type { KanbanCard } from '#contract/admin-boards.ts';
import { subtitleOf } from './subtitle.ts';

const lead = { lead_company_name: 'Hrast', lead_email: 'a@hrast.example', lead_phone: '011 555' };
const none = { lead_company_name: '', lead_email: '', lead_phone: '' };

test.each<[string, Partial<KanbanCard>, string]>([
  [
    'a company by its tax number',
    { linked_company_id: 'c', linked_company_pib: '108734526' },
    'PIB 108734526'
  ],
  ['a company without one', { linked_company_id: 'c', linked_company_pib: '' }, ''],
  ['a company lead by its name', lead, 'Hrast'],
  ['a person’s lead by his address', { ...lead, subject_type: 'user' }, 'a@hrast.example'],
  ['any lead by the phone alone', { ...none, lead_phone: '011 555' }, '011 555'],
  ['a person without a name', { subject_type: 'user', linked_user_id: 'u', linked_user_name: '' }, '']
])('%s', (_promise, card, subtitle) =>
  expect(subtitleOf({ subject_type: 'company', ...none, ...card } as KanbanCard)).toBe(subtitle)
);
