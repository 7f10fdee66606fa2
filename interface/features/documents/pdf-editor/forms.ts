import { PdfTaskHelper, type PdfTask } from '@embedpdf/models';
import { FormPlugin, FormPluginPackage, type FormCapability } from '@embedpdf/plugin-form/svelte';

/**
 * The viewer's forms. By themselves they send the engine each letter at once, so that an earlier one may arrive last,
 * and nobody hears whether it was taken.
 */
export class Forms extends FormPlugin {
  /** The newest value of each field, in the order in which they were filled in. */
  readonly #waiting = new Map<string, () => PdfTask<boolean>>();
  readonly #refused = new Map<string, unknown>();
  #work?: Promise<void>;
  /** Asked before fields are filled in; what was typed until a refusal is dropped. */
  mayFill = async () => true;

  /** An answer becomes a step once the engine has taken it. */
  get isFilling() {
    return this.#work !== undefined;
  }

  /** Fails for as long as a field shows what the engine couldn't take. */
  async whenTaken() {
    await this.#work;
    for (const reason of this.#refused.values()) throw reason;
  }

  protected override buildCapability(): FormCapability {
    const forms = super.buildCapability();
    return {
      ...forms,
      forDocument: (documentId) => {
        const fields = forms.forDocument(documentId);
        return {
          ...fields,
          setFormFieldValues: (page, annotation, value) => {
            this.#waiting.delete(annotation.id);
            this.#waiting.set(annotation.id, () => fields.setFormFieldValues(page, annotation, value));
            this.#work ??= this.#handOver();
            return PdfTaskHelper.resolve(true);
          }
        };
      }
    };
  }

  async #handOver() {
    if (!(await this.mayFill())) this.#waiting.clear();
    // What is filled in meanwhile comes behind the others, and has its turn as well.
    for (const [id, fill] of this.#waiting) {
      this.#waiting.delete(id);
      try {
        await fill().toPromise();
        this.#refused.delete(id);
      } catch (error) {
        console.error('[PdfEditor] A field was not filled in:', error);
        this.#refused.set(id, error);
      }
    }
    this.#work = undefined;
  }

  protected override onDocumentClosed(documentId: string) {
    super.onDocumentClosed(documentId);
    this.#refused.clear();
  }
}

export const FormsPackage: typeof FormPluginPackage = {
  ...FormPluginPackage,
  create: (registry, config) => new Forms(Forms.id, registry, config)
};
