import type { Region } from '#contract/shapes.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';

/** The region of the active company, "rs" where none is known. */
export function currentRegion(): Region {
  return readPersistedKey('region') === 'eu' ? 'eu' : 'rs';
}

/** Company addresses are written without their region; this puts it in front. */
export const regionPath = (path: string) => `/${currentRegion()}${path}`;
export const withoutRegion = (path: string) => path.replace(/^\/(rs|eu)(?=\/)/, '');

/** Every address of the application itself; features keep theirs in their own folder. */
export const addresses = {
  login: (returnTo?: string) =>
    returnTo && returnTo !== '/' ? `/login?return_to=${encodeURIComponent(returnTo)}` : '/login',
  /**
   * The company picker; `manual` shows the list even to who has only one company,
   * `target` is the company page that opens once one is chosen.
   */
  picker: ({ manual, target }: { manual?: boolean; target?: string } = {}) =>
    manual ? '/?manual=true' : target ? `/?target=${encodeURIComponent(target)}` : '/',
  /** A page of another company. The picker lies on the way, and knows whether the user may enter it. */
  elsewhere: (companyId: string, target: string) =>
    `/?${new URLSearchParams({ notificationCompanyId: companyId, notificationTarget: target })}`,
  companyHome: (companyId: string) => regionPath(`/company/${encodeURIComponent(companyId)}`),
  /** The settings of the active company lie over its home. Without a tab they begin with their overview. */
  companySettings: ({ tab, subtab }: SettingsPlace = {}) => {
    const query = new URLSearchParams({ view: 'settings', ...(tab && { tab }), ...(subtab && { subtab }) });
    return `${addresses.companyHome(readPersistedKey('company_id') ?? '')}?${query}`;
  }
};

export type SettingsPlace = { tab?: string | null; subtab?: string | null };

/**
 * A destination that came with an address: a path of this application or nothing,
 * since a link must not lead a freshly signed-in user to a stranger's page.
 */
export function ownPath(destination: string | null | undefined) {
  if (!destination) return undefined;
  const target = URL.parse(destination, location.origin);
  const isOwn = target?.protocol === location.protocol && target.host === location.host;
  // Two slashes at its beginning would make a host of the path's first part.
  return isOwn ? target.pathname.replace(/^\/+/, '/') + target.search + target.hash : undefined;
}
