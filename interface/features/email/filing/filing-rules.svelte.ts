/*
 * Keeps the list of filing rules and the form in which one is created or changed. `edit` fills the
 * form, `save` checks it, converts it with `toSent` and passes it to the inherited `store`
 * together with `load`, which fetches the list anew. Switching a rule on or off and deleting it
 * bypass the form and work on a rule from the list.
 */
import {
  createSmartInboxRule,
  deleteSmartInboxRule,
  listSmartInboxRules,
  updateSmartInboxRule,
  type SmartInboxRule
} from '#contract/email-rules.ts';
import type { Body } from '#contract/endpoint.ts';
import { Action } from '#core/action.svelte.ts';
import { failureReason, type FailureTexts, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { RecordEditor } from '#core/record-editor.svelte.ts';
import { filingFailures } from './smart-inbox.svelte.ts';

type Sent = Omit<Body<typeof createSmartInboxRule>, 'operation_id'>;
/**
 * The priority is text while it is being typed, and the folder's path accompanies its id without
 * being sent.
 */
type Form = Omit<Sent, 'priority'> & { priority: string; target_folder_path: string };

const failures = {
  ...filingFailures,
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
} satisfies FailureTexts;

/**
 * Without a rule these are the defaults of a new one. A folder id that comes without a path is
 * dropped, so `save` asks for a folder again if the rule files by itself.
 */
const formOf = (rule?: SmartInboxRule): Form => ({
  name: rule?.name ?? '',
  match_type: rule?.match_type ?? 'vendor',
  match_value: rule?.match_value ?? '',
  auto_file: rule?.auto_file ?? true,
  priority: String(rule?.priority ?? 10),
  is_active: rule?.is_active ?? true,
  target_folder_id: (rule?.target_folder_path && rule.target_folder_id) || null,
  target_folder_path: rule?.target_folder_path ?? ''
});

/**
 * Priorities end up as whole numbers from 1 to 1000: `12.7` becomes 12, `5000` becomes 1000 and
 * `-3` becomes 1, while `0`, an empty field or letters give 10. A rule that does not file by
 * itself loses its folder.
 */
const toSent = ({ target_folder_path: _, ...form }: Form): Sent => ({
  ...form,
  name: form.name.trim(),
  match_value: form.match_value.trim(),
  priority: Math.min(1000, Math.max(1, Math.trunc(Number(form.priority)) || 10)),
  target_folder_id: form.auto_file ? form.target_folder_id : null
});

/** Says into which folders documents go that come by mail. */
export class FilingRules extends RecordEditor<Form, SmartInboxRule, Sent> {
  rules = $state.raw<SmartInboxRule[]>();
  fault = $state.raw<{ field: string; text: string }>();

  constructor() {
    super(
      formOf(),
      {
        create: (body) => apiClient.call(createSmartInboxRule, { body }),
        update: (smartInboxRuleId, body) =>
          apiClient.call(updateSmartInboxRule, { params: { smartInboxRuleId }, body })
      },
      {
        formOf,
        // Looks the rule up in the whole list, and gives undefined if it has been deleted
        // meanwhile.
        read: async (id) => (await apiClient.call(listSmartInboxRules)).find((rule) => rule.id === id),
        labels: {
          name: 'features.smartInbox.rules.name',
          match_type: 'features.smartInbox.rules.match',
          match_value: 'features.smartInbox.rules.value',
          target_folder_id: 'features.smartInbox.folder',
          priority: 'features.smartInbox.rules.priority'
        }
      }
    );
  }

  load = async (signal?: AbortSignal) => {
    const rules = await apiClient.call(listSmartInboxRules, { signal });
    // An answer that comes after the abort must not replace the list.
    if (!signal?.aborted) this.rules = rules;
  };

  edit = (rule?: SmartInboxRule) => {
    this.fault = undefined;
    this.open(formOf(rule), rule);
  };

  faultOf = (field: keyof Form) => (this.fault?.field === field ? this.fault.text : undefined);

  save = async () => {
    if (this.isSaving) return;
    const fault = this.#findFault();
    this.fault = fault && { ...fault, text: translate(fault.text) };
    if (fault) return;
    try {
      await this.store(toSent($state.snapshot(this.form)), 'features.smartInbox.rules.saved', this.load);
    } catch (error) {
      // An empty field name ties the failure to the form as a whole, so `faultOf` shows it at no
      // single field.
      this.fault = { field: '', text: failureReason(error, failures) };
    }
  };

  /**
   * Reports the first fault alone, in the order name, value, folder.
   */
  #findFault(): { field: keyof Form; text: PlainMessageKey } | undefined {
    const { name, match_value: value, auto_file: isFiled, target_folder_id: folder } = this.form;
    if (!name.trim()) return { field: 'name', text: 'features.smartInbox.rules.nameMissing' };
    if (!value.trim()) return { field: 'match_value', text: 'features.smartInbox.rules.valueMissing' };
    if (isFiled && !folder)
      return { field: 'target_folder_id', text: 'features.smartInbox.rules.folderMissing' };
  }

  readonly toggle = new Action<SmartInboxRule, SmartInboxRule>({
    label: 'features.smartInbox.rules.active',
    icon: 'lucide:zap',
    failed: 'features.smartInbox.rules.notChanged',
    failures,
    success: ({ is_active: isOn }) =>
      translate(isOn ? 'features.smartInbox.rules.on' : 'features.smartInbox.rules.off'),
    run: async (rule) => {
      const changed = await apiClient.call(updateSmartInboxRule, {
        params: { smartInboxRuleId: rule.id },
        body: { ...toSent(formOf(rule)), is_active: !rule.is_active, version: rule.version }
      });
      // The answer takes the old rule's place, so the next switch sends the version that came with
      // it.
      this.rules = this.rules?.map((other) => (other.id === rule.id ? changed : other));
      return changed;
    }
  });

  readonly remove = new Action<SmartInboxRule>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('features.smartInbox.rules.deleteQuestion', { values: { name } }),
      message: translate('features.smartInbox.rules.deleteHint'),
      danger: true
    }),
    success: 'features.smartInbox.rules.deleted',
    run: ({ id }) => apiClient.call(deleteSmartInboxRule, { params: { smartInboxRuleId: id } }),
    refreshes: () => this.load()
  });
}
