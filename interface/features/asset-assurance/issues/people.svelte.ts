/*
 * Gathers the people for a choice of assignee from two requests, the company's users and the
 * current user, and merges them by id. A form calls load first and then reads options, or
 * optionsWith to keep an owner who isn't listed. Failures end up as a translated message in error,
 * beside whatever people were found.
 */
import { listCompanyUsers } from '#contract/people.ts';
import { coreApi } from '#core/core-api.ts';
import { isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { mapIssueQueueError } from './failures.ts';

type Person = { id: string; name: string };

/** To whom tasks can be given. Who may not see the company's people can still take one himself. */
export class AssignablePeople {
  people = $state.raw<Person[]>([]);
  currentUserId = $state('');
  isLoading = $state(false);
  error = $state('');
  #isLoaded = false;

  readonly options = $derived(this.people.map(({ id, name }) => ({ value: id, label: name })));

  /** With somebody who isn't among them, such as the present owner of a task. */
  optionsWith(id: string, name: string) {
    // An empty id means nobody, which needs no extra option.
    const isKnown = !id || this.people.some((person) => person.id === id);
    return isKnown ? this.options : [...this.options, { value: id, label: name }];
  }

  async load(signal: AbortSignal) {
    if (this.#isLoaded) return;
    this.isLoading = true;
    this.error = '';
    const mayList = coreApi.hasPermission('users-manipulation');
    // With allSettled one failure doesn't cost the other result. Without the permission the second
    // entry is undefined, which counts as fulfilled with no users, so the current user alone can
    // complete the load.
    const [user, listed] = await Promise.allSettled([
      coreApi.getUser(),
      mayList ? apiClient.call(listCompanyUsers, { signal }) : undefined
    ]);
    if (signal.aborted) return;
    const people = new Map<string, string>();
    if (listed.status === 'fulfilled')
      for (const { user_id: id, name, username } of listed.value?.users ?? [])
        people.set(id, name || username);
    if (user.status === 'fulfilled') {
      const { id, first_name: first, last_name: last, username } = user.value;
      this.currentUserId = id;
      // Setting an id that is already listed replaces the name but keeps the place, so nobody
      // appears twice. Two empty names trim to "" and give way to the username.
      people.set(id, `${first} ${last}`.trim() || username);
    }
    this.people = [...people].map(([id, name]) => ({ id, name }));
    if (!mayList) this.error = translate('assetAssurance.issueQueue.errors.onlyYourself');
    else if (listed.status === 'rejected' && !isCancelled(listed.reason))
      this.error = translate(mapIssueQueueError(listed.reason));
    // Whoever opens the next form tries again.
    this.#isLoaded = listed.status === 'fulfilled' && user.status === 'fulfilled';
    this.isLoading = false;
  }
}
