import { keyFamilies, type ApiKey } from '#contract/api-keys.ts';
import { formatDate, formatDateTime, formatNumber, formatTime, localDay } from '#core/format.ts';
import { getIntlLocale, translate } from '#core/language.svelte.ts';

export type KeyState = 'pending' | 'active' | 'expired' | 'revoked';

export function stateOf(
  { is_active: isActive, expires_at: end, principal_status: status }: ApiKey,
  now = new Date()
): KeyState {
  if (!isActive) return 'revoked';
  if (end && new Date(end) <= now) return 'expired';
  return status === 'pending_review' ? 'pending' : 'active';
}

/** What the others may do is settled already, and one that has ended does nothing any more. */
export const isReviewable = (key: ApiKey) =>
  key.kind === 'program' && ['pending', 'active'].includes(stateOf(key));

/** The day that was chosen, wherever the clock stands. */
export const writeExpiry = ({ expires_at: end }: ApiKey) =>
  end ? formatDate(end.slice(0, 10)) : translate('api.neverExpires');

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

/** Tries may follow each other within a minute. */
export const writeInstant = (at: string) =>
  `${formatDate(at)} ${new Intl.DateTimeFormat(getIntlLocale(), { timeStyle: 'medium' }).format(new Date(at))}`;

export const writeDuration = (ms: number) =>
  ms < 1000
    ? `${formatNumber(ms)}\u00a0ms`
    : `${formatNumber(ms / 1000, { maximumFractionDigits: 1 })}\u00a0s`;

/** Everybody knows how a safe address begins, and nobody needs the password that it may carry. */
export const shortAddress = (url: string) =>
  url.replace(/^(https?:\/\/)[^/@]*@/, '$1').replace(/^https:\/\//, '');
