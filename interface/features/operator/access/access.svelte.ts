import { adminRoles, changeAccess, grantAccess, removeAccess } from '#contract/admin-companies.ts';
import type { ActionEntry } from '#components/ActionListItem.svelte';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import type { FailureTexts, PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { nothingEnds, type LessAccess } from '#features/people/index.ts';

type Membership = { user_id: string; company_id: string };
/** A person on a company's page, a company on a person's. */
export type Party = { id: string; name: string; hint?: string };
/** Whose access is there already gets another role. */
type Form = {
  party?: Party;
  role_id: string;
  known_role_id: string | null;
  isNew: boolean;
} & typeof nothingEnds;

const newAccess: Form = { role_id: '', known_role_id: null, isNew: true, ...nothingEnds };

type Side = {
  membershipOf: (partyId: string) => Membership;
  /** What is asked for where nobody was chosen. */
  missing: PlainMessageKey;
  reload: () => unknown;
};

const failures = {
  ALREADY_MEMBER: 'companyUsers.errors.ALREADY_MEMBER',
  LAST_ADMINISTRATOR: 'access.keepOneAdmin',
  INHERITED_ACCESS: 'admin.inheritedAccess',
  VERSION_CONFLICT: 'errors.changedMeanwhile'
} satisfies FailureTexts;

/** Lets people into companies, from a company's page and from a person's. */
export class Access {
  readonly #side: Side;

  constructor(side: Side) {
    this.#side = side;
  }

  readonly editor = new DialogForm<Form>(newAccess, {
    findFault: ({ party, role_id: roleId }) => {
      if (!party) return { field: 'party', text: this.#side.missing };
      return roleId ? undefined : { field: 'role_id', text: 'roles.chooseRoleRequired' };
    },
    failures,
    send: ({ party, role_id, known_role_id, isNew, ...ended }, operation_id) => {
      const body = { ...this.#side.membershipOf(party!.id), role_id };
      return isNew
        ? apiClient.call(grantAccess, { body: { ...body, operation_id } })
        : apiClient.call(changeAccess, { body: { ...body, known_role_id, ...ended } });
    },
    done: ({ isNew }) => {
      reportSuccess(isNew ? 'admin.accessGranted' : 'admin.permissionsUpdated');
      return this.#side.reload();
    }
  });

  grant = () => this.editor.open(newAccess);

  /** What is asked before somebody is removed. */
  lessening = $state.raw<LessAccess>();

  /** By what the chosen person would still get in: with that role, or once he is removed. */
  readWays = (partyId: string, roleId: string | undefined, signal: AbortSignal) => {
    const { user_id, company_id: companyId } = this.#side.membershipOf(partyId);
    const query = { user_id, next_role_id: roleId };
    return apiClient.call(adminRoles.waysIn, { params: { companyId }, query, signal });
  };

  askToRemove = ({ name, id }: Party) => {
    this.lessening = {
      title: translate('admin.removeAccessConfirm'),
      note: translate('admin.removeAccessMessage', { values: { company: name || id } }),
      label: translate('common.remove'),
      icon: 'lucide:user-minus',
      success: 'admin.accessRemoved',
      failures,
      endsLinks: true,
      ways: (signal) => this.readWays(id, undefined, signal),
      send: (ended) => apiClient.call(removeAccess, { body: { ...this.#side.membershipOf(id), ...ended } })
    };
  };

  reload = () => this.#side.reload();

  entriesFor = (party: Party, roleId: string): ActionEntry[] => [
    {
      label: translate('admin.changeRole'),
      icon: 'lucide:shield',
      onselect: () =>
        this.editor.open({
          ...newAccess,
          party,
          role_id: roleId,
          known_role_id: roleId || null,
          isNew: false
        })
    },
    {
      label: translate('common.remove'),
      icon: 'lucide:user-minus',
      danger: true,
      startsGroup: true,
      onselect: () => this.askToRemove(party)
    }
  ];
}
