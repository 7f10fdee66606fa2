/*
 * Keeps the company's document groups with their types, the open group and the filters, and builds
 * the dialogs that add or edit groups and types. Every successful change ends in `changed`, which
 * reports it, loads the groups and the shared type store again and then tells other screens. Forms
 * hold the retention as a single choice, while the server wants a kind and a number of months, so
 * it's translated on the way in and out.
 */
import {
  addDocumentGroup,
  addDocumentSubgroup,
  editDocumentSubgroup,
  listDocumentGroups,
  moveDocumentSubgroup,
  renameDocumentGroup,
  reservedGroupNames,
  type DocumentGroup,
  type DocumentSubgroup
} from '#contract/archive-types.ts';
import { choiceOf, ruleOf, type RetentionChoice, type RetentionType } from '#domain/retention.ts';
import { foldLetters } from '#domain/search-text.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { docTypesStore } from '#core/document-types.ts';
import { reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { archiveFailures } from '../failures.ts';

export type TypeForm = {
  /** None for a new type. */
  id: string;
  version?: number;
  group_id: string;
  name: string;
  retention: RetentionChoice | '';
  condition: string;
  klasifikaciona_oznaka: string;
  broj_saglasnosti: string;
};

/** How a company's documents are classified, and how long each type of them is kept. */
export class Classification {
  /** Missing until the first answer. */
  groups = $state.raw<DocumentGroup[]>();
  groupId = $state('');
  search = $state('');
  kind = $state<RetentionType | 'all'>('all');

  readonly open = $derived(this.groups?.find(({ id }) => id === this.groupId));
  readonly ownGroups = $derived((this.groups ?? []).filter(({ is_system }) => !is_system));

  load = async (signal?: AbortSignal) => {
    const groups = await apiClient.call(listDocumentGroups, { signal });
    this.groups = groups;
    // The open group stays open if it still exists. Otherwise the first of the company's own
    // groups is preferred to a system one, and an empty list leaves the id empty.
    if (!groups.some(({ id }) => id === this.groupId)) {
      this.groupId = (groups.find(({ is_system }) => !is_system) ?? groups[0])?.id ?? '';
    }
  };

  /**
   * Both filters must agree. The search covers name and classification code together, and an empty
   * one lets every type through.
   */
  found = ({ subgroups }: DocumentGroup) => {
    const text = foldLetters(this.search.trim());
    return subgroups.filter(
      (type) =>
        (this.kind === 'all' || type.rok_cuvanja_tip === this.kind) &&
        foldLetters(`${type.name} ${type.klasifikaciona_oznaka}`).includes(text)
    );
  };

  /** Other screens know the types too. */
  changed = async (text: PlainMessageKey) => {
    reportSuccess(text);
    // Both are awaited before the notice goes out, so whoever reacts to it finds the new types. If
    // either fails, no notice is sent.
    await Promise.all([this.load(), docTypesStore.get(true)]);
    notifySettingsChanged('document-groups');
  };

  /**
   * System groups neither give types away nor take them in. The same group on both sides gives
   * false, and so do two unknown ids, as both lookups are undefined.
   */
  canMove = (type: DocumentSubgroup, groupId: string) => {
    const [from, to] = [type.group_id, groupId].map((id) => this.groups?.find((group) => group.id === id));
    return from !== to && !from?.is_system && !to?.is_system;
  };

  move = async (type: DocumentSubgroup, groupId: string) => {
    // Comes before `canMove`, which also refuses the same group; otherwise dropping a type where
    // it was would show a permission error.
    if (type.group_id === groupId) return;
    if (!this.canMove(type, groupId)) return reportError('errors.noPermission');
    try {
      await apiClient.call(moveDocumentSubgroup, {
        params: { subgroupId: type.id },
        body: { new_group_id: groupId }
      });
    } catch (error) {
      // Returns here so that a failed move isn't announced as a success.
      return reportFailedDeed('errors.updatingGroup', error, archiveFailures);
    }
    await this.changed('success.updated');
  };
}

export const groupForm = (classification: Classification) =>
  new DialogForm(
    { id: '', name: '' },
    {
      findFault: ({ id, name }) => {
        if (!name.trim()) return { field: 'name', text: 'forms.checkHighlighted' };
        // Reserved names are checked for new groups only, without regard to case.
        if (!id && reservedGroupNames.includes(name.toLowerCase())) {
          return { field: 'name', text: 'groups.nameReserved' };
        }
        // The length limit applies to renaming, with 3 and 50 characters both still allowed.
        return id && (name.length < 3 || name.length > 50)
          ? { field: 'name', text: 'groups.nameLength' }
          : undefined;
      },
      send: async ({ id, name }, operation_id) => {
        if (id) return apiClient.call(renameDocumentGroup, { params: { groupId: id }, body: { name } });
        const added = await apiClient.call(addDocumentGroup, { body: { name, operation_id } });
        // Set before `done` reloads, because `load` keeps an id that it finds in the list; that is
        // how the new group opens.
        classification.groupId = added.id;
        return added;
      },
      failures: archiveFailures,
      done: ({ id }) => classification.changed(id ? 'success.updated' : 'success.added')
    }
  );

export const newType = (groupId: string): TypeForm => ({
  id: '',
  group_id: groupId,
  name: '',
  // Whoever forgets to choose destroys nothing.
  retention: '0',
  condition: '',
  klasifikaciona_oznaka: '',
  broj_saglasnosti: ''
});

/**
 * The opposite of what `send` does in `typeForm`: kind and months become one choice. A field added
 * here needs its counterpart there.
 */
export const formOf = (type: DocumentSubgroup): TypeForm => ({
  id: type.id,
  version: type.version,
  group_id: type.group_id,
  name: type.name,
  retention: choiceOf({ kind: type.rok_cuvanja_tip, months: type.saving_duration }),
  condition: type.rok_cuvanja_uslov,
  klasifikaciona_oznaka: type.klasifikaciona_oznaka,
  broj_saglasnosti: type.broj_saglasnosti
});

export const typeForm = (classification: Classification) =>
  new DialogForm(newType(''), {
    findFault: ({ group_id, name, retention }) => {
      if (!group_id) return { field: 'group_id', text: 'forms.checkHighlighted' };
      if (!name.trim()) return { field: 'name', text: 'forms.checkHighlighted' };
      // An empty retention is refused here because `send` casts it to a real choice without
      // looking again.
      return retention === '' ? { field: 'retention', text: 'forms.checkHighlighted' } : undefined;
    },
    // The fields named here are handled one by one; what is left in `form`, the name and the two
    // official numbers, goes out as it is.
    send: ({ id, version, group_id, retention, condition, ...form }, operation_id) => {
      const rule = ruleOf(retention as RetentionChoice, condition);
      const body = {
        ...form,
        saving_duration: rule.months,
        rok_cuvanja_tip: rule.kind,
        rok_cuvanja_uslov: rule.condition,
        operation_id
      };
      // The group is sent only for a new type; an existing one changes its group through
      // `Classification.move`. The version goes along only with an edit.
      return id
        ? apiClient.call(editDocumentSubgroup, { params: { subgroupId: id }, body: { ...body, version } })
        : apiClient.call(addDocumentSubgroup, { body: { group_id, ...body } });
    },
    failures: archiveFailures,
    done: ({ id }) => classification.changed(id ? 'success.updated' : 'success.added'),
    record: {
      read: async ({ id }) => {
        const groups = await apiClient.call(listDocumentGroups);
        // Searches all groups, so the type is found even if it has been moved since the form was
        // opened.
        const type = groups.flatMap(({ subgroups }) => subgroups).find((known) => known.id === id);
        // Gives the same shape as the form's own values, or undefined if the type no longer
        // exists.
        return type && formOf(type);
      },
      labels: {
        group_id: 'groups.group',
        name: 'common.name',
        retention: 'archive.retention',
        condition: 'archive.retentionConditionLabel',
        klasifikaciona_oznaka: 'archive.classificationCode',
        broj_saglasnosti: 'archive.approvalNumber'
      }
    }
  });
