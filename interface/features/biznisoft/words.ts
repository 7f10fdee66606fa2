import type { BizniSoftFault, BizniSoftRun } from '#contract/biznisoft.ts';
import type { FailureTexts } from '#core/failures.ts';
import { formatNumber } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

const errors = {
  CONNECTION_NOT_CONFIGURED: 'settings.integrations.biznisoft.syncErrors.CONNECTION_NOT_CONFIGURED',
  LOCATION_MAPPING_REQUIRED: 'settings.integrations.biznisoft.syncErrors.LOCATION_MAPPING_REQUIRED',
  AUTHENTICATION_FAILED: 'settings.integrations.biznisoft.syncErrors.AUTHENTICATION_FAILED',
  DATABASE_NOT_FOUND: 'settings.integrations.biznisoft.syncErrors.DATABASE_NOT_FOUND',
  SCHEMA_NOT_SUPPORTED: 'settings.integrations.biznisoft.syncErrors.SCHEMA_NOT_SUPPORTED',
  CONNECTION_TIMEOUT: 'settings.integrations.biznisoft.syncErrors.CONNECTION_TIMEOUT',
  CONNECTION_UNAVAILABLE: 'settings.integrations.biznisoft.syncErrors.CONNECTION_UNAVAILABLE',
  CATALOG_IMPORT_FAILED: 'settings.integrations.biznisoft.syncErrors.CATALOG_IMPORT_FAILED',
  SYNC_FAILED: 'settings.integrations.biznisoft.syncErrors.SYNC_FAILED'
} as const satisfies Record<BizniSoftFault, string>;

/** What BizniSoft refuses while somebody waits for it has the words of a run. */
export const bizniSoftFailures: FailureTexts = {
  ...errors,
  BIZNISOFT_ENDING: 'settings.integrations.biznisoft.stillEnding'
};

const isKnown = (code: string): code is BizniSoftFault => Object.hasOwn(errors, code);

/** The text that says why a run has failed. A newer service may know more reasons. */
export function syncErrorMessageKey({ error_code: code }: { error_code?: string | null }) {
  return errors[code && isKnown(code) ? code : 'SYNC_FAILED'];
}

export const isActive = ({ status }: Pick<BizniSoftRun, 'status'>) =>
  status === 'queued' || status === 'running';

/** What a run that goes on is doing. */
export function runPhaseText({ status, operation, done, total }: BizniSoftRun) {
  if (status === 'queued') return translate('settings.integrations.biznisoft.phases.queued');
  if (total === 0) return translate('settings.integrations.biznisoft.phases.reading');
  const values = { done: formatNumber(done), total: formatNumber(total) };
  return translate(`settings.integrations.biznisoft.phases.${operation}`, { values });
}

type Times = { started_at?: string | null; created_at?: string | null; finished_at?: string | null };

/** How long a run took, or has taken until now; nothing without valid times. */
export function durationOf(run: Times, now = Date.now()) {
  const start = Date.parse(run.started_at ?? run.created_at ?? new Date(0).toISOString());
  const end = run.finished_at ? Date.parse(run.finished_at) : now;
  if (Number.isNaN(start) || Number.isNaN(end)) return undefined;
  const seconds = Math.max(0, Math.round((end - start) / 1000));
  return seconds < 60 ? { seconds } : { minutes: Math.round(seconds / 60) };
}

export function runDurationText(run: Times) {
  const { seconds, minutes } = durationOf(run) ?? {};
  if (seconds !== undefined) {
    return translate('settings.integrations.biznisoft.durationSeconds', { values: { count: seconds } });
  }
  return minutes === undefined
    ? ''
    : translate('settings.integrations.biznisoft.durationMinutes', { values: { count: minutes } });
}
