import { goto } from '$app/navigation';
import {
  deleteAdminUser,
  getAdminUser,
  resetUserPassword,
  updateAdminUser,
  type AdminUserDetail
} from '#contract/admin-users.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { failureText, reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { userFailures } from './failures.ts';

type Account = Pick<
  AdminUserDetail,
  'username' | 'email' | 'first_name' | 'last_name' | 'user_type' | 'disabled'
>;
const noAccount: Account = {
  ...{ username: '', email: '', first_name: '', last_name: '' },
  ...{ user_type: 'user', disabled: false }
};

/** The person that an operator looks at, and his account. */
export class UserRecord {
  user = $state.raw<AdminUserDetail>();
  /** Why the first load failed. Later he stays as he was shown. */
  failure = $state<string>();

  readonly id: string;
  readonly #params: { userId: string };

  constructor(id: string) {
    this.id = id;
    this.#params = { userId: id };
  }

  readonly name = $derived(
    [this.user?.first_name, this.user?.last_name].filter(Boolean).join(' ') || (this.user?.username ?? '')
  );

  readonly #requests = createRequestScope();

  load = async () => {
    const { isCurrent } = this.#requests.begin();
    this.failure = undefined;
    try {
      const user = await apiClient.call(getAdminUser, { params: this.#params });
      if (isCurrent()) this.user = user;
    } catch (error) {
      if (!isCurrent()) return;
      if (this.user) reportFailure(error);
      else this.failure = failureText(error);
    }
  };

  /** The account as the form has begun with it. */
  #edited = noAccount;
  edit = () => {
    const { username, email, first_name, last_name, user_type, disabled } = this.user ?? noAccount;
    this.#edited = { username, email, first_name, last_name, user_type, disabled };
    this.editing.open(this.#edited);
  };
  readonly editing = new DialogForm(noAccount, {
    failures: userFailures,
    send: (form) => {
      // What he has changed himself meanwhile stays.
      const changed = Object.entries(form).filter(
        ([field, value]) => value !== this.#edited[field as keyof Account]
      );
      return apiClient.call(updateAdminUser, { params: this.#params, body: Object.fromEntries(changed) });
    },
    done: () => {
      reportSuccess('success.updated');
      return this.load();
    }
  });

  readonly password = new DialogForm(
    { password: '', confirmPassword: '' },
    {
      findFault: ({ password, confirmPassword }) =>
        password === confirmPassword
          ? undefined
          : { field: 'confirmPassword', text: 'errors.passwordsDoNotMatch' },
      failures: userFailures,
      send: ({ password }) => apiClient.call(resetUserPassword, { params: this.#params, body: { password } }),
      done: () => {
        reportSuccess('admin.passwordChanged');
        return this.load();
      }
    }
  );

  readonly remove = new Action({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: () => ({
      title: translate('admin.deleteUserConfirm', { values: { name: this.user?.username ?? '' } }),
      message: translate('admin.deleteUserMessage', { values: { username: this.user?.username ?? '' } }),
      danger: true
    }),
    success: 'admin.userDeleted',
    failures: { ...userFailures, LAST_ADMINISTRATOR: 'admin.lastAdministrator' },
    run: () => apiClient.call(deleteAdminUser, { params: this.#params }),
    refreshes: () => goto('/admin/users')
  });
}
