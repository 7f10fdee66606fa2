/*
 * Lets the user pick document types from a catalogue, by template or one by one, and sends the
 * picked ones to be added. What is picked is kept as text keys of group and name, which `save`
 * turns back into pairs. The company's own classification decides what counts as new, and is
 * refreshed after a successful import.
 */
import {
  getDocumentCatalogue,
  importDocumentTypes,
  type DocumentCatalogue
} from '#contract/archive-types.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import type { Classification } from './store.svelte.ts';

type Template = DocumentCatalogue['templates'][number];
type CatalogueType = DocumentCatalogue['groups'][number]['subgroups'][number];

/** What an import does with a type of the catalogue. */
export type Offer = 'new' | 'completes' | 'exists';

/**
 * JSON keeps the two names apart whatever characters they contain, and lets `save` parse them
 * back.
 */
const keyOf = (group: string, name: string) => JSON.stringify([group, name]);

/** Takes groups and types over from what companies of a trade usually file. */
export class TypeImport {
  isOpen = $state(false);
  isSaving = $state(false);
  catalogue = $state.raw<DocumentCatalogue>();
  template = $state.raw<Template>();
  /** Keys of the chosen types. */
  chosen = $state.raw<string[]>([]);
  readonly #classification: Classification;

  constructor(classification: Classification) {
    this.#classification = classification;
  }

  open = async () => {
    this.template = undefined;
    this.chosen = [];
    this.isOpen = true;
    try {
      // Fetched once and kept for later openings; after a failure it's still undefined, so the
      // next opening tries again.
      this.catalogue ??= await apiClient.call(getDocumentCatalogue);
    } catch (error) {
      this.isOpen = false;
      reportFailedDeed('errors.loadingData', error);
    }
  };

  /**
   * System groups are passed over, and names must match exactly. A type the company has without a
   * classification code can still be completed.
   */
  offerOf = (group: string, type: CatalogueType): Offer => {
    const known = this.#classification.groups
      ?.filter(({ name, is_system }) => name === group && !is_system)
      .flatMap(({ subgroups }) => subgroups)
      .find(({ name }) => name === type.name);
    if (!known) return 'new';
    return known.klasifikaciona_oznaka ? 'exists' : 'completes';
  };

  use = (template: Template) => {
    const keys = Object.entries(template.preselected).flatMap(([groupName, names]) => {
      const group = this.catalogue?.groups.find(({ name }) => name === groupName);
      // A group that the catalogue doesn't have contributes nothing, and an empty list of names
      // stands for the whole group.
      return (group?.subgroups ?? [])
        .filter((type) => names.length === 0 || names.includes(type.name))
        .filter((type) => this.offerOf(groupName, type) === 'new')
        .map((type) => keyOf(groupName, type.name));
    });
    this.chosen = keys;
    this.template = template;
  };

  has = (group: string, name: string) => this.chosen.includes(keyOf(group, name));

  choose = (group: string, names: string[], isChosen: boolean) => {
    const keys = names.map((name) => keyOf(group, name));
    // Taking the keys out first prevents duplicates: with A and B chosen, choosing B and C gives
    // A, B, C.
    const others = this.chosen.filter((key) => !keys.includes(key));
    this.chosen = isChosen ? [...others, ...keys] : others;
  };

  save = async () => {
    if (this.isSaving) return;
    this.isSaving = true;
    try {
      const types = this.chosen.map((key) => {
        const [group, name] = JSON.parse(key) as [string, string];
        return { group, name };
      });
      await apiClient.call(importDocumentTypes, { body: { types } });
    } catch (error) {
      // The dialog stays open with its choices, so the user can try again.
      return reportFailedDeed('errors.addingGroup', error);
    } finally {
      this.isSaving = false;
    }
    this.isOpen = false;
    await this.#classification.changed('success.added');
  };
}
