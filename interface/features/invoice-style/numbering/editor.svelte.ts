import {
  changeNumbering,
  getNumbering,
  previewNumbering,
  type StoredNumbering
} from '#contract/numbering.ts';
import type { Answer } from '#contract/endpoint.ts';
import type { NumberingType } from '#domain/invoice-types.ts';
import {
  composeNumber,
  hasCounter,
  numberingSeries,
  type NumberingSegment,
  type NumberingSettings
} from '#domain/numbering.ts';
import { Action } from '#core/action.svelte.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { statusOf } from '#core/failures.ts';
import { localDay, stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { moveSegment, type KeyedSegment } from './segments.ts';

type Rules = Omit<NumberingSettings, 'pattern'>;

/** Each document's prefix is a value of its own, which one person may change while another changes the next. */
type Written = Omit<NumberingSettings, 'prefixes'> & { prefixes: { id: string; prefix?: string }[] };
const toWritten = ({ prefixes, ...settings }: NumberingSettings): Written => ({
  ...settings,
  prefixes: Object.entries(prefixes).map(([id, prefix]) => ({ id, prefix }))
});
const toSettings = ({ prefixes, ...settings }: Written): NumberingSettings => ({
  ...settings,
  prefixes: Object.fromEntries(prefixes.map(({ id, prefix }) => [id, prefix]))
});

const typingPause = 300;

/** The pattern of a company's document numbers while it is being composed. */
export class NumberingPattern {
  segments = $state<KeyedSegment[]>([]);
  rules = $state<Rules>({ digits: 4, first_number: 1, restarts_yearly: true, prefixes: {} });

  /** What the service would give next, and for which settings it has said so. */
  #next = $state.raw<{ of: string; numbers: Answer<typeof previewNumbering> }>({ of: '', numbers: [] });
  #companyId = '';
  #saved = $state.raw<StoredNumbering>();
  #lastKey = 0;

  readonly isLoaded = $derived(this.#saved !== undefined);
  readonly settings = $derived({ ...this.rules, pattern: this.segments.map(({ segment }) => segment) });
  readonly hasCounter = $derived(hasCounter(this.settings));
  readonly hasFirstNumber = $derived(this.rules.first_number >= 1 && this.rules.first_number <= 999_999_999);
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

  /** Asks the service once the user pauses: it knows which numbers are taken. */
  preview = async (signal: AbortSignal) => {
    const settings = $state.snapshot(this.settings);
    if (!this.isLoaded || !hasCounter(settings) || !settings.first_number) return;
    await new Promise((resolve) => setTimeout(resolve, typingPause));
    if (signal.aborted) return;
    const params = { companyId: this.#companyId };
    const numbers = await apiClient.call(previewNumbering, { params, body: settings, signal });
    this.#next = { of: stableStringify(settings), numbers };
  };

  #nextOf = (type: NumberingType) =>
    this.#next.of === stableStringify(this.settings)
      ? this.#next.numbers.find((next) => next.type === type)
      : undefined;

  /** The number that the next document of this type gets; until the service has said it, one that looks like it. */
  resultOf = (type: NumberingType) =>
    this.#nextOf(type)?.next_invoice_number ??
    composeNumber(this.settings, type, Math.max(1, this.rules.first_number), localDay());

  beginsAnew = (type: NumberingType) => this.#nextOf(type)?.begins_anew ?? false;

  /** The types that would count together, so that numbers of one are missing in the other. */
  findShared(types: readonly NumberingType[]) {
    const seriesOf = (type: NumberingType) => numberingSeries(this.settings, type, localDay());
    return types.filter((type) =>
      types.some((other) => other !== type && seriesOf(other) === seriesOf(type))
    );
  }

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
      const sent = $state.snapshot(this.settings);
      const body = { ...sent, version: this.#saved!.version };
      try {
        const saved = await whileSaving(apiClient.call(changeNumbering, { params, body }));
        // What was changed while it was being saved stays on the screen.
        if (stableStringify(this.settings) === stableStringify(sent)) this.#take(saved);
        else this.#saved = saved;
      } catch (error) {
        // Once the user has heard that somebody else changed it meanwhile, his next save counts.
        if (statusOf(error) === 409) await this.#own.catchUp(this.#companyId, error);
        throw error;
      }
      notifySettingsChanged('numbering');
    }
  });

  readonly #own = new OwnChanges<Written, StoredNumbering>({
    read: (companyId) => apiClient.call(getNumbering, { params: { companyId } }),
    formOf: ({ version: _version, ...settings }) => toWritten(settings),
    labels: {
      pattern: 'numbering.pattern',
      digits: 'numbering.digits',
      first_number: 'numbering.firstNumber',
      prefixes: 'numbering.tags.prefix'
    },
    written: () => toWritten($state.snapshot(this.settings)),
    fill: (written) => this.#fill(toSettings(written)),
    started: (stored) => (this.#saved = stored)
  });

  #take(stored: StoredNumbering) {
    this.#saved = stored;
    const { version: _version, ...settings } = stored;
    this.#fill(settings);
    this.#own.start();
  }

  #fill({ pattern, ...rules }: NumberingSettings) {
    this.segments = pattern.map((segment) => this.#keyed(segment));
    this.rules = rules;
  }

  #keyed = (segment: NumberingSegment): KeyedSegment => ({
    key: (this.#lastKey += 1),
    segment: { ...segment }
  });
}
