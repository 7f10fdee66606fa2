/*
 * Builds the dialogs and deletions for the contacts and groups that rules send to. Each factory
 * takes the shared `Automations` store, so that a saved form reloads the recipients and a deletion
 * reloads through `load`. Contacts and groups run the same way: find a fault, send, keep the new
 * id and version, and read the latest record when asked to.
 */
import {
  createShareContact,
  createShareGroup,
  deleteShareContact,
  deleteShareGroup,
  listShareContacts,
  listShareGroups,
  updateShareContact,
  updateShareGroup,
  type ShareContact,
  type ShareGroup
} from '#contract/share-workflows.ts';
import { isEmail } from '#domain/accounts.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { ruleFailures } from './failures.ts';
import type { Automations } from './store.svelte.ts';

/**
 * The same refusal needs other words here, as it is about people and not about a rule; the later
 * entry replaces the spread one.
 */
const peopleFailures = { ...ruleFailures, RULE_FORBIDDEN: 'automations.people.forbidden' } as const;

/** Without an id it is new. */
type Written = { id: string; version?: number };
type ContactForm = Written & Pick<ShareContact, 'name' | 'email'>;
type GroupForm = Written & { name: string; contact_ids: number[] };

export const newContact: ContactForm = { id: '', name: '', email: '' };
export const newGroup: GroupForm = { id: '', name: '', contact_ids: [] };

/**
 * Ids are numbers at the service but strings in the forms, where an empty one means new.
 */
const written = ({ id, version }: { id: number; version: number }) => ({ id: String(id), version });

/**
 * The success is told before the reload, so it doesn't wait for the list.
 */
const reload = async (automations: Automations) => {
  reportSuccess('automations.people.saved');
  await automations.loadRecipients();
};

export const contactForm = (automations: Automations) =>
  new DialogForm<ContactForm>(newContact, {
    findFault: ({ name, email }) => {
      if (!name.trim()) return { field: 'name', text: 'automations.people.nameRequired' };
      if (!isEmail(email.trim())) return { field: 'email', text: 'automations.recipients.emailWrong' };
    },
    send: async ({ id, version, name, email }, operation_id) => {
      const body = { name: name.trim(), email: email.trim(), operation_id };
      // An empty id is falsy and leads to creating. Only an update carries `version`, which a new
      // contact doesn't have yet.
      const { contact } = await (id
        ? apiClient.call(updateShareContact, { params: { shareContactId: id }, body: { ...body, version } })
        : apiClient.call(createShareContact, { body }));
      // The form goes on with this id and version, so a further save updates the contact just
      // created and doesn't add another.
      return written(contact);
    },
    failures: peopleFailures,
    done: () => reload(automations),
    record: {
      // There is no call here for a single contact, so it is looked up in the list. One that isn't
      // found gives undefined.
      read: async ({ id }) => {
        const { contacts } = await apiClient.call(listShareContacts, { query: { limit: 1000 } });
        const latest = contacts.find((contact) => String(contact.id) === id);
        return latest && { ...written(latest), name: latest.name, email: latest.email };
      },
      labels: { name: 'automations.recipients.name', email: 'automations.recipients.email' }
    }
  });

export const groupForm = (automations: Automations) =>
  new DialogForm<GroupForm>(newGroup, {
    // Only the name is required: a group without contacts may be saved.
    findFault: ({ name }) =>
      name.trim() ? undefined : { field: 'name', text: 'automations.people.nameRequired' },
    // `contact_ids` is sent as the whole list, not as what was added or removed.
    send: async ({ id, version, name, contact_ids }, operation_id) => {
      const body = { name: name.trim(), contact_ids, operation_id };
      const { group } = await (id
        ? apiClient.call(updateShareGroup, { params: { shareGroupId: id }, body: { ...body, version } })
        : apiClient.call(createShareGroup, { body }));
      return written(group);
    },
    failures: peopleFailures,
    done: () => reload(automations),
    record: {
      read: async ({ id }) => {
        const { groups } = await apiClient.call(listShareGroups);
        const latest = groups.find((group) => String(group.id) === id);
        // The service answers members as records while the form holds their ids, so they are
        // reduced to ids to be comparable.
        return (
          latest && {
            ...written(latest),
            name: latest.name,
            contact_ids: latest.members.map((one) => one.id)
          }
        );
      },
      labels: { name: 'automations.recipients.name', contact_ids: 'automations.people.contacts' }
    }
  });

export const deleteContact = (automations: Automations) =>
  new Action<Pick<ShareContact, 'name'> & { id: string }>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    // The name is filled into the title, which is why the action needs more than an id.
    question: ({ name }) => ({
      title: translate('automations.people.deleteContact', { values: { name } }),
      message: translate('automations.people.deleteContactText'),
      danger: true
    }),
    success: 'automations.people.deleted',
    failures: peopleFailures,
    run: ({ id }) => apiClient.call(deleteShareContact, { params: { shareContactId: id } }),
    // Rules may have lost their last recipient.
    refreshes: automations.load
  });

export const deleteGroup = (automations: Automations) =>
  new Action<Pick<ShareGroup, 'name'> & { id: string }>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('automations.people.deleteGroup', { values: { name } }),
      message: translate('automations.people.deleteGroupText'),
      danger: true
    }),
    success: 'automations.people.deleted',
    failures: peopleFailures,
    // Reloads everything afterwards, as with a contact, because rules may name the group as a
    // recipient.
    run: ({ id }) => apiClient.call(deleteShareGroup, { params: { shareGroupId: id } }),
    refreshes: automations.load
  });
