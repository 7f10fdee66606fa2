import {
  createShareContact,
  deleteShareWorkflow,
  listShareContacts,
  listShareGroups,
  listShareWorkflows,
  toggleShareWorkflow,
  type ShareContact,
  type ShareGroup,
  type ShareWorkflow
} from '#contract/share-workflows.ts';
import type { MailPerson } from '#contract/email.ts';
import { Action } from '#core/action.svelte.ts';
import { codeOf, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { ruleFailures } from './failures.ts';

const replace = <Item extends { id: number }>(items: Item[], item: Item) =>
  items.some(({ id }) => id === item.id)
    ? items.map((other) => (other.id === item.id ? item : other))
    : [...items, item];

/** The company's rules that share by themselves, and whom they can share with. */
export class Automations {
  /** None until they are loaded. */
  rules = $state.raw<ShareWorkflow[]>();
  contacts = $state.raw<ShareContact[]>([]);
  groups = $state.raw<ShareGroup[]>([]);
  /** Who makes no rules sees nobody here. Not known before they are loaded. */
  mayChooseRecipients = $state<boolean>();

  /** What arrives is shown, though another part has failed. */
  load = async (_of: unknown, signal?: AbortSignal) => {
    const answers = await Promise.allSettled([
      apiClient.call(listShareWorkflows, { signal }),
      this.loadRecipients(signal)
    ]);
    if (signal?.aborted) return;
    if (answers[0].status === 'fulfilled') this.rules = answers[0].value.workflows;
    const failed = answers.find((answer) => answer.status === 'rejected');
    if (failed) throw failed.reason;
  };

  loadRecipients = async (signal?: AbortSignal) => {
    const [contacts, groups] = await Promise.allSettled([
      apiClient.call(listShareContacts, { signal }),
      apiClient.call(listShareGroups, { signal })
    ]);
    if (signal?.aborted) return;
    if (contacts.status === 'fulfilled') {
      this.contacts = contacts.value.contacts;
      this.mayChooseRecipients = contacts.value.can_manage;
    }
    if (groups.status === 'fulfilled') this.groups = groups.value.groups;
    for (const answer of [contacts, groups]) if (answer.status === 'rejected') throw answer.reason;
  };

  keep(rule: ShareWorkflow) {
    this.rules = replace(this.rules ?? [], rule);
  }

  /** For a switch, which goes back by itself when nothing has changed. */
  turn = async ({ id }: ShareWorkflow, isActive: boolean) => {
    try {
      const { workflow } = await apiClient.call(toggleShareWorkflow, {
        params: { shareWorkflowId: String(id) },
        body: { is_active: isActive }
      });
      this.keep(workflow);
      if (!isActive) reportSuccess('automations.done.paused');
    } catch (error) {
      reportFailedDeed('automations.failures.notSwitched', error, ruleFailures);
      // Only the answer may have been lost: whether documents leave is what the switch must say.
      await this.load(undefined).catch(() => {});
    }
  };

  readonly remove = new Action<ShareWorkflow>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('automations.deleteTitle', { values: { name } }),
      message: translate('automations.deleteText'),
      danger: true
    }),
    success: 'automations.done.deleted',
    failed: 'automations.failures.notDeleted',
    run: async ({ id }) => {
      await apiClient.call(deleteShareWorkflow, { params: { shareWorkflowId: String(id) } });
      this.rules = this.rules?.filter((rule) => rule.id !== id);
    }
  });

  /** The contact with this address, which is made where there is none. */
  findOrAdd = async ({ name, email }: MailPerson) => {
    const isMeant = (contact: ShareContact) => contact.email.toLowerCase() === email.toLowerCase();
    const known = this.contacts.find(isMeant);
    if (known) return known;
    try {
      const { contact } = await apiClient.call(createShareContact, { body: { name: name || email, email } });
      this.contacts = replace(this.contacts, contact);
      return contact;
    } catch (error) {
      if (codeOf(error) !== 'CONTACT_EXISTS') throw error;
      // A colleague was quicker.
      const { contacts } = await apiClient.call(listShareContacts, { query: { search: email, limit: 10 } });
      const contact = contacts.find(isMeant);
      if (!contact) throw error;
      this.contacts = replace(this.contacts, contact);
      return contact;
    }
  };
}
