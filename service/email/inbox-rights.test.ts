import { beforeAll, expect, test } from 'vitest';
import {
  createEmailInbox,
  getEmailInboxScope,
  listEmailInboxes,
  updateEmailInbox
} from '#contract/email-inboxes.ts';
import {
  createEmailRule,
  listEmailRules,
  toggleEmailRule,
  type EmailRuleAction
} from '#contract/email-rules.ts';
import { useService } from '../core/service.double.ts';

const { person, db, companyId } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;
let nikola: Person;
const ids: Record<string, string> = {};
const userId = (username: string) =>
  db().one<{ id: string }>('SELECT id FROM users WHERE username = :username', { username })!.id;

const server = { host: 'mail.zli.example', port: 993, security: 'tls' as const };
const manual = {
  display_name: 'Milica',
  email: 'milica@savaoprema.rs',
  username: 'milica',
  password: 'lozinka',
  imap: server,
  smtp: { ...server, port: 465 }
};

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
  nikola = await person('nikola.djukic', 'Sava');
  ids.milica = userId('milica.saric');
  ids.nikola = userId('nikola.djukic');
  db().run('UPDATE members SET role_id = NULL, permissions = :rights WHERE user_id = :id', {
    id: ids.nikola,
    rights: '["email-access", "settings-access"]'
  });
  const set = {
    company_id: companyId('Sava'),
    user_id: ids.milica,
    connected_at: '2027-01-01T08:00:00.000Z'
  };
  const account = { ...set, display_name: 'Milica', state: 'sign_in' };
  const servers = {
    imap: JSON.stringify(manual.imap),
    smtp: JSON.stringify(manual.smtp),
    username: 'milica'
  };
  db().insert('email_inboxes', {
    id: 'manual',
    email: manual.email,
    provider: 'imap',
    ...account,
    ...servers
  });
  db().insert('email_inboxes', {
    id: 'gmail',
    email: 'm@gmail.example',
    provider: 'google_oauth',
    ...account
  });
});

test.each<[string, (id: string) => Promise<unknown>]>([
  ['takes her mailbox', (id) => change(id, { user_id: ids.nikola })],
  [
    'lets her mail pass through his servers',
    (id) => change(id, { ...manual, imap: { ...server, host: 'x.example' } })
  ],
  ['changes her password', (id) => change(id, { password: 'druga' })],
  ['writes under another address of hers', (id) => change(id, { email: 'direktor@savaoprema.rs' })],
  [
    'connects a mailbox of his as hers',
    () => nikola.call(createEmailInbox, { body: { ...manual, user_id: ids.milica } })
  ],
  [
    'gives her one of his own',
    async () => {
      const { inboxes } = await nikola.call(listEmailInboxes);
      return change(inboxes[0]!.id, { user_id: ids.milica });
    }
  ]
])('who only manages settings never %s', async (_attack, attack) => {
  const rows = () => db().all('SELECT id, user_id, email, imap, password FROM email_inboxes ORDER BY id');
  const before = rows();
  expect(await attack('manual')).toMatchObject({ code: 'FORBIDDEN' });
  expect(rows()).toEqual(before);
});
const change = (inboxId: string, body: object) =>
  nikola.call(updateEmailInbox, { params: { inboxId }, body });

test('of a colleague’s mailbox he sees neither servers nor labels', async () => {
  const { inboxes } = await nikola.call(listEmailInboxes, { query: { scope: 'company' } });
  expect(inboxes.find(({ id }) => id === 'manual')).toMatchObject({ username: '', imap: null, smtp: null });
  expect(await nikola.call(getEmailInboxScope, { params: { inboxId: 'gmail' } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('whoever gives a mailbox away answers for its rules; none tells others of the new owner’s mail', async () => {
  const { inboxes } = await nikola.call(listEmailInboxes);
  const inboxId = inboxes[0]!.id;
  const make = (name: string, action: EmailRuleAction) =>
    nikola.call(createEmailRule, { body: { ...rule, name, actions: [action], inbox_ids: [inboxId] } });
  await make('Oznaka', { type: 'apply_label', config: { label: 'Banka' } });
  await make('Kući', { type: 'forward_to', config: { email: 'nikola@kuca.example' } });
  await make('Javi', { type: 'notify', config: { user_ids: [ids.nikola!] } });

  await milica.call(updateEmailInbox, { params: { inboxId }, body: { user_id: ids.milica } });
  const { rules } = await milica.call(listEmailRules);
  const stateOf = (name: string) => rules.find((one) => one.name === name)!;
  expect(stateOf('Oznaka')).toMatchObject({ is_active: true, created_by_name: 'Milica Šarić' });
  const sentOn = stateOf('Kući');
  for (const rule of [sentOn, stateOf('Javi')])
    expect(rule).toMatchObject({ is_active: false, paused_reason: 'INBOX_GIVEN' });

  const toggle = (who: Person) =>
    who.call(toggleEmailRule, {
      params: { emailRuleId: sentOn.id },
      body: { is_active: true, version: sentOn.version }
    });
  expect(await toggle(nikola)).toMatchObject({ code: 'RULE_SCOPE' });
  expect(await toggle(milica)).toMatchObject({ is_active: true, created_by_name: 'Milica Šarić' });

  // An administrator's own mailbox is no other, but her rules for everybody go on.
  const all = { ...rule, name: 'Svima', actions: sentOn.actions, inbox_ids: [inboxId, 'gmail'] };
  db().update('email_inboxes', 'gmail', { user_id: ids.nikola });
  await milica.call(createEmailRule, { body: all });
  await milica.call(updateEmailInbox, { params: { inboxId }, body: { user_id: ids.nikola } });
  const { rules: given } = await milica.call(listEmailRules);
  const reasonOf = (name: string) => given.find((one) => one.name === name)!.paused_reason;
  expect([reasonOf('Kući'), reasonOf('Svima')]).toEqual(['INBOX_GIVEN', '']);
});

const rule = {
  description: '',
  conditions: [{ field: 'from' as const, operator: 'contains' as const, value: 'banka' }],
  condition_logic: 'all' as const,
  apply_to: 'incoming' as const,
  priority: 10,
  is_active: true
};
