/*
 * Checks the words in which an activity event is told, the summary of a group, and the addresses
 * of companies. Translations come out as their keys here, so the expected values show which key
 * was picked and how the parts were joined.
 */
import { expect, test } from 'vitest';
import type { ActivityEvent, ActivityGroup } from '#contract/admin-activity.ts';
import { categoryIcon, eventContext, eventLine, eventTitle, groupSummary } from './words.ts';
import { companyPath } from '../frame/addresses.ts';

/**
 * Starts from a successful "sent" without subject, job or name. The cast hides that category is
 * missing, so each case has to bring one.
 */
const event = (more: Partial<ActivityEvent>) =>
  ({ outcome: 'success', action: 'sent', subject: '', job: '', entity_label: '', ...more }) as ActivityEvent;

test.each([
  [
    { subject: 'invoice', entity_label: '2026-7', category: 'INVOICE' },
    'auditLogs.subjects.invoice 2026-7',
    'logActions.sent / admin.areas.INVOICE'
  ],
  [
    { subject: 'invoice', category: 'INVOICE', outcome: 'failure' },
    'auditLogs.subjects.invoice',
    'admin.deeds.sent / admin.areas.INVOICE'
  ],
  [{ subject: 'signIn', category: 'AUTH' }, 'auditLogs.subjects.signIn', 'admin.areas.AUTH'],
  [
    { job: 'notifications.jobs.tidying', category: 'OTHER', outcome: 'failure' },
    'notifications.jobs.tidying',
    'admin.givenUp / admin.areas.OTHER'
  ],
  [{ category: 'ADMIN' }, 'admin.areas.ADMIN', 'logActions.sent / admin.areas.ADMIN']
] as const)('%o is told in words', (more, title, context) => {
  expect([eventTitle(event(more)), eventContext(event(more))]).toEqual([title, context]);
});

// For signIn the deed is empty and gets filtered out, so no ": " is left in front.
test('in one line the deed goes before what it was done to, if it is named at all', () => {
  const invoice = { subject: 'invoice', entity_label: '2026-7', category: 'INVOICE' } as const;
  expect(eventLine(event(invoice))).toBe('logActions.sent: auditLogs.subjects.invoice 2026-7');
  expect(eventLine(event({ subject: 'signIn', category: 'AUTH' }))).toBe('auditLogs.subjects.signIn');
});

test('a group without a summary is named by its action', () => {
  const group = { sample_summary: '', sample_action: 'INVOICE_SENT' } as ActivityGroup;
  expect(groupSummary(group)).toBe('invoice sent');
  expect(groupSummary({ ...group, sample_summary: 'Faktura: slanje' })).toBe('Faktura: slanje');
});

// The slash in "a/b" is encoded, or it would open a further path segment.
test('only a real company has a page', () => {
  expect([companyPath('_none'), companyPath(''), companyPath('a/b')]).toEqual([
    undefined,
    undefined,
    '/admin/companies/a%2Fb'
  ]);
  expect(categoryIcon('NEW' as never)).toBe('lucide:activity');
});
