import type { SourceFile } from '#contract/assurance-documents.ts';
import type {
  ConfigurationContent,
  DocumentKeypoint,
  ExtractionPreviewResult,
  PortfolioConfiguration,
  PortfolioDocumentType
} from '#contract/assurance-settings.ts';
import { failureText, isCancelled, statusOf, type PlainMessageKey } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { typeTemplates } from '#domain/property-types.ts';
import { assetAssuranceClient as client } from '../client.ts';
import { mapAssetAssuranceError } from '../failures.ts';
import { announcePortfolioChange } from '../frame/portfolios.svelte.ts';
import { ConfigurationWriter, contentOf } from '../settings/configuration-writer.ts';
import { describeField, keyForType } from './keys.ts';

export const templates = ['custom', 'insurance', 'energy'] as const;
export type Template = (typeof templates)[number];

const blank: PortfolioDocumentType = {
  key: '',
  name: '',
  aliasesText: '',
  retired: false,
  renewal_mode: 'manual',
  renewal_start_field: '',
  renewal_expiry_field: '',
  renewal_coverage_field: '',
  keypoints: []
};

const labels = {
  valid_from: 'realEstate.portfolios.validFrom',
  valid_until: 'realEstate.portfolios.validUntil',
  coverage: 'realEstate.portfolios.coverage'
} as const;

function fromTemplate(template: Template): PortfolioDocumentType {
  const known = typeTemplates.find(({ key }) => key === template);
  if (!known) return blank;
  return {
    ...blank,
    ...known,
    key: '',
    name: translate(`realEstate.portfolios.${known.key}Template`),
    renewal_mode: 'automatic',
    keypoints: known.keypoints.map((point) => ({
      ...point,
      label: translate(labels[point.key]),
      required: true
    }))
  };
}

/** What the service would refuse, so that it is marked before anything is sent. */
export function findFault(
  { legal_entities: owners }: ConfigurationContent,
  type: PortfolioDocumentType
): PlainMessageKey | undefined {
  if (!type.name.trim()) return 'realEstate.portfolios.nameRequired';
  if (type.keypoints.some(({ label }) => !label.trim())) return 'realEstate.portfolios.fieldNameRequired';
  if (owners.every((owner) => !owner.trim())) return 'realEstate.portfolios.ownershipRequired';
  if (type.retired || type.renewal_mode === 'manual') return;
  const isDate = (key: string) =>
    type.keypoints.some((point) => point.key === key && point.data_type === 'date');
  if (!isDate(type.renewal_start_field) || !isDate(type.renewal_expiry_field))
    return 'realEstate.portfolios.renewalFieldsRequired';
}

/** The kinds of documents of one portfolio, and the one that is edited. Nothing reaches the list before it is saved. */
export class TypesEditor {
  readonly #portfolioId: string;
  readonly #canManage: boolean;
  readonly #writer: ConfigurationWriter;

  configuration = $state.raw<PortfolioConfiguration>();
  isLoading = $state(true);
  loadError = $state('');
  fault = $state<PlainMessageKey>();
  /** What the service has said. */
  error = $state('');
  isSaved = $state(false);
  isSaving = $state(false);
  /** Somebody else has saved meanwhile; his types are in the list now. */
  hasConflict = $state(false);

  working = $state<PortfolioDocumentType>();
  template = $state<Template>('custom');
  #selectedKey = $state('');
  #baseline = $state.raw('');

  document = $state.raw<Pick<SourceFile, 'document_record_id' | 'name'>>();
  isTesting = $state(false);
  #result = $state.raw<{ of: string; found: Partial<ExtractionPreviewResult> }>();
  #test?: AbortController;

  readonly types = $derived(this.configuration?.document_types ?? []);
  readonly #written = $derived(this.working ? stableStringify(this.working) : '');
  readonly isChanged = $derived(this.working !== undefined && this.#written !== this.#baseline);
  readonly isNew = $derived(this.#selectedKey === '');
  readonly selectedKey = $derived(this.#selectedKey);
  /** An edit after the test hides what it has found. */
  readonly result = $derived(this.#result?.of === this.#written ? this.#result.found : undefined);

  constructor(portfolioId: string, canManage: boolean) {
    [this.#portfolioId, this.#canManage] = [portfolioId, canManage];
    this.#writer = new ConfigurationWriter(portfolioId);
  }

  async load(signal?: AbortSignal) {
    this.#test?.abort();
    [this.isLoading, this.loadError, this.error] = [true, '', ''];
    try {
      const configuration = await client.portfolioConfiguration(this.#portfolioId, { signal });
      if (signal?.aborted) return;
      this.configuration = configuration;
      this.working = undefined;
      this.select(this.types.find(({ key }) => key === this.#selectedKey) ?? this.types[0]);
    } catch (error) {
      if (!signal?.aborted && !isCancelled(error)) this.loadError = translate(mapAssetAssuranceError(error));
    } finally {
      if (!signal?.aborted) this.isLoading = false;
    }
  }

  /** None where the portfolio has no types yet. */
  select(type: PortfolioDocumentType | undefined) {
    this.#forgetTest();
    [this.fault, this.error, this.isSaved, this.hasConflict] = [undefined, '', false, false];
    this.template = 'custom';
    this.#selectedKey = type?.key ?? '';
    this.working = type && structuredClone(type);
    this.#baseline = this.#written;
  }

  add() {
    this.select(blank);
  }

  /** What comes from a template was written for the user, and is lost as little as what he types. */
  use(template: Template) {
    this.add();
    this.template = template;
    this.working = structuredClone(fromTemplate(template));
  }

  cancel() {
    this.select(this.types.find(({ key }) => key === this.#selectedKey) ?? this.types[0]);
  }

  // ---- Its fields

  addField() {
    this.working!.keypoints.push({
      key: '',
      label: '',
      data_type: 'string',
      labelsText: '',
      required: false
    });
  }

  /** A field can be named as the one that tells a date once it has a key. */
  nameField(field: DocumentKeypoint) {
    if (!field.key && field.label.trim()) Object.assign(field, describeField(field, this.working!.keypoints));
  }

  removeField(field: DocumentKeypoint) {
    const type = this.working!;
    type.keypoints = type.keypoints.filter((one) => one !== field);
    for (const name of ['renewal_start_field', 'renewal_expiry_field', 'renewal_coverage_field'] as const)
      if (type[name] === field.key) type[name] = '';
  }

  // ---- Saving

  /** The portfolio's whole configuration with the edited type in it, or nothing while that can't be used. */
  #build() {
    const type = this.working!;
    type.keypoints.forEach((field) => this.nameField(field));
    const content = contentOf(this.configuration!);
    this.fault = findFault(content, type);
    this.error = '';
    if (this.fault) return;
    const others = content.document_types.filter(({ key }) => key !== this.#selectedKey);
    // A colleague may have added a type of the same name before this one was saved.
    if (!type.key || others.some(({ key }) => key === type.key)) type.key = keyForType(type, others);
    const edited = $state.snapshot(type) as PortfolioDocumentType;
    const isThere = content.document_types.some(({ key }) => key === this.#selectedKey);
    return {
      ...content,
      document_types: isThere
        ? content.document_types.map((one) => (one.key === this.#selectedKey ? edited : one))
        : [...content.document_types, edited]
    };
  }

  save = async () => {
    if (!this.#canManage || this.isSaving || !this.working) return;
    const configuration = this.#build();
    if (!configuration) return;
    [this.isSaving, this.isSaved, this.hasConflict] = [true, false, false];
    const { key } = this.working;
    let isStored = false;
    try {
      await whileSaving(
        this.#writer.save(this.configuration!, configuration, (saved) => {
          this.configuration = saved;
          this.#selectedKey = key;
          isStored = true;
        })
      );
      this.#baseline = stableStringify(configuration.document_types.find((type) => type.key === key));
      this.isSaved = true;
      announcePortfolioChange(this.#portfolioId);
    } catch (error) {
      await this.#explain(error, isStored);
    } finally {
      this.isSaving = false;
    }
  };

  async #explain(error: unknown, isStored: boolean) {
    if (statusOf(error) !== 409) {
      this.error = isStored ? translate('realEstate.portfolios.applyFailed') : failureText(error);
      return;
    }
    // The list becomes that of the colleague, and the edited type stays as it was typed.
    try {
      this.configuration = await client.portfolioConfiguration(this.#portfolioId);
      this.hasConflict = true;
    } catch (failure) {
      this.error = failureText(failure);
    }
  }

  // ---- Trying it on a document

  #forgetTest() {
    this.#test?.abort();
    this.isTesting = false;
    this.document = undefined;
    this.#result = undefined;
  }

  choose(document: Pick<SourceFile, 'document_record_id' | 'name'>) {
    this.#forgetTest();
    this.document = document;
    void this.test();
  }

  test = async () => {
    if (!this.document || !this.#canManage || this.isTesting) return;
    const configuration = this.#build();
    if (!configuration) return;
    const { signal } = (this.#test = new AbortController());
    const of = this.#written;
    [this.isTesting, this.#result] = [true, undefined];
    try {
      const { items } = await client.previewPortfolioConfiguration(
        this.#portfolioId,
        { configuration, document_ids: [this.document.document_record_id] },
        { signal }
      );
      if (!signal.aborted) this.#result = { of, found: items[0] ?? { status: 'needs_review' } };
    } catch (error) {
      if (!signal.aborted && !isCancelled(error)) this.error = failureText(error);
    } finally {
      if (!signal.aborted) this.isTesting = false;
    }
  };
}
