import {
  addDespatchTemplate,
  deleteDespatchTemplate,
  getDespatchTemplate,
  listDespatchTemplates,
  type DespatchAdviceForm,
  type ListedTemplate
} from '#contract/despatch-advices.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { Operation } from '#core/operation.ts';
import { createRequestScope } from '#core/request-scope.ts';

const keptKeys = [
  'tip_otpremnice',
  'nacin_otpreme',
  'primalac',
  'prevoznik',
  'preuzimanje',
  'isporuka',
  'stavke',
  'napomena',
  'reference_porudzbine',
  'broj_prodajne_porudzbine',
  'broj_ugovora'
] as const satisfies (keyof DespatchAdviceForm)[];
export type TemplateData = Pick<DespatchAdviceForm, (typeof keptKeys)[number]>;

/** The part of a form that is the same the next time. */
export const templateDataOf = (form: DespatchAdviceForm) =>
  Object.fromEntries(keptKeys.map((key) => [key, form[key]])) as TemplateData;

export class DespatchTemplates {
  all = $state.raw<ListedTemplate[]>([]);
  state = $state<'loading' | 'failed' | 'ready'>('loading');
  /** The name that a new one is getting. */
  name = $state('');
  isNaming = $state(false);
  readonly #requests = createRequestScope();
  readonly #choices = createRequestScope();
  /** Until it is saved, a template tried again is the same one. */
  readonly #saving = new Operation<{ name: string; data: string }>();

  readonly saveTemplate = new Action<DespatchAdviceForm>({
    label: 'despatch.templates.save',
    icon: 'lucide:bookmark',
    success: 'despatch.templates.saved',
    failed: 'despatch.templates.errorSaving',
    run: async (form) => {
      const template = { name: this.name.trim(), data: JSON.stringify(templateDataOf(form)) };
      await this.#saving.send(template, (sent, operation_id) =>
        apiClient.call(addDespatchTemplate, { body: { ...sent, operation_id } })
      );
      this.isNaming = false;
      this.name = '';
    }
  });

  readonly remove = new Action<ListedTemplate>({
    label: 'common.delete',
    icon: 'lucide:x',
    run: async ({ id }) => {
      await apiClient.call(deleteDespatchTemplate, { params: { despatchTemplateId: id } });
      this.all = this.all.filter((template) => template.id !== id);
    }
  });

  /** What the template holds; nothing once another one was chosen. */
  async read({ id }: ListedTemplate) {
    const { isCurrent } = this.#choices.begin();
    const { data } = await apiClient.call(getDespatchTemplate, { params: { despatchTemplateId: id } });
    return isCurrent() ? (JSON.parse(data) as TemplateData) : undefined;
  }

  load = async () => {
    const { signal, isCurrent } = this.#requests.begin();
    this.state = 'loading';
    try {
      const all = await apiClient.call(listDespatchTemplates, { signal });
      if (!isCurrent()) return;
      this.all = all;
      this.state = 'ready';
    } catch {
      if (isCurrent()) this.state = 'failed';
    }
  };
}
