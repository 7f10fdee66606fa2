import { isAxiosError } from 'axios';
import { changeNumbering, getNumbering, type StoredNumbering } from '#contract/numbering.ts';
import type { NumberingType } from '#domain/invoice-types.ts';
import {
  composeNumber,
  hasCounter,
  type NumberingSegment,
  type NumberingSettings
} from '#domain/numbering.ts';
import { Action } from '#core/action.svelte.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { localDay, stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { moveSegment, type KeyedSegment } from './segments.ts';

type Rules = Omit<NumberingSettings, 'pattern'>;

/** The pattern of a company's document numbers while it is being composed. */
export class NumberingPattern {
  segments = $state<KeyedSegment[]>([]);
  rules = $state<Rules>({ digits: 4, first_number: 1, restarts_yearly: true, prefixes: {} });

  #companyId = '';
  #saved = $state.raw<StoredNumbering>();
  #lastKey = 0;

  readonly isLoaded = $derived(this.#saved !== undefined);
  readonly settings = $derived({ ...this.rules, pattern: this.segments.map(({ segment }) => segment) });
  readonly hasCounter = $derived(hasCounter(this.settings));
  readonly isChanged = $derived(
    this.#saved !== undefined &&
      stableStringify({ ...this.settings, version: 0 }) !== stableStringify({ ...this.#saved, version: 0 })
  );

  load = async (companyId: string | null, signal: AbortSignal) => {
    this.#saved = undefined;
    if (!companyId) return;
    this.#take(await apiClient.call(getNumbering, { params: { companyId }, signal }));
    this.#companyId = companyId;
  };

  /** The first number that documents of this type would get today. */
  resultOf = (type: NumberingType) =>
    composeNumber(this.settings, type, Math.max(1, this.rules.first_number), localDay());

  add = (segment: NumberingSegment) => {
    this.segments.push(this.#keyed(segment));
  };
  remove = (key: number) => {
    this.segments = this.segments.filter((segment) => segment.key !== key);
  };
  move = (key: number, to: number) => {
    const from = this.segments.findIndex((segment) => segment.key === key);
    if (from >= 0 && to >= 0 && to <= this.segments.length) {
      this.segments = moveSegment(this.segments, from, to);
    }
  };

  readonly save = new Action({
    label: 'common.save',
    icon: 'lucide:save',
    success: 'success.settingsSaved',
    failed: 'numbering.notSaved',
    failures: {
      COUNTER_MISSING: 'numbering.counterMissing',
      VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
    },
    run: async () => {
      const params = { companyId: this.#companyId };
      const body = { ...$state.snapshot(this.settings), version: this.#saved!.version };
      try {
        this.#take(await apiClient.call(changeNumbering, { params, body }));
      } catch (error) {
        // Once the user has heard that somebody else changed it meanwhile, his next save counts.
        if (isAxiosError(error) && error.response?.status === 409) {
          this.#saved = await apiClient.call(getNumbering, { params });
        }
        throw error;
      }
      notifySettingsChanged('numbering');
    }
  });

  #take({ pattern, version, ...rules }: StoredNumbering) {
    this.#saved = { pattern, version, ...rules };
    this.segments = pattern.map((segment) => this.#keyed(segment));
    this.rules = rules;
  }

  #keyed = (segment: NumberingSegment): KeyedSegment => ({
    key: (this.#lastKey += 1),
    segment: { ...segment }
  });
}
