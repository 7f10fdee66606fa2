import { keyFamilies, type ApiKey } from '#contract/api-keys.ts';
import { formatDateTime, formatNumber, formatTime, localDay } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

export type KeyState = 'pending' | 'active' | 'expired' | 'revoked';

export function stateOf(
  { is_active: isActive, expires_at: end, principal_status: status }: ApiKey,
  now = new Date()
): KeyState {
  if (!isActive) return 'revoked';
  if (end && new Date(end) <= now) return 'expired';
  return status === 'pending_review' ? 'pending' : 'active';
}

/** "Fakture (čita), Artikli (čita, menja)". */
export function describePermissions(permissions: ApiKey['permissions']) {
  return keyFamilies
    .flatMap((family) => {
      const rights = [
        ...(permissions.includes(`${family}:read`) ? [translate('api.reads')] : []),
        ...(permissions.includes(`${family}:write`) ? [translate('api.writes')] : [])
      ];
      return rights.length > 0 ? `${translate(`api.families.${family}`)} (${rights.join(', ')})` : [];
    })
    .join(', ');
}

/** Addresses as people write or paste them: with commas, blanks or in lines. */
export const readAddresses = (text: string) => text.split(/[\s,]+/).filter(Boolean);

/** Of today, the time says enough. */
export const writeMoment = (at: string) =>
  localDay(new Date(at)) === localDay() ? formatTime(at) : formatDateTime(at);

export const writeDuration = (ms: number) =>
  ms < 1000
    ? `${formatNumber(ms)}\u00a0ms`
    : `${formatNumber(ms / 1000, { maximumFractionDigits: 1 })}\u00a0s`;

/** Everybody knows how a safe address begins. */
export const shortAddress = (url: string) => url.replace(/^https:\/\//, '');
