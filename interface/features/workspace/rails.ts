import type { Component } from 'svelte';
import { withoutRegion } from '#core/addresses.ts';

export type RailProps = {
  /** The rail stands beside the company's navigation. */
  contextual: boolean;
  /** The way back to the company's own pages. */
  businessReturnHref: string;
  businessReturnToAccountHome: boolean;
};

export type Rail = {
  /** The first part of its pages' addresses, without region. */
  address: string;
  /** In a narrower window the pages show the same in themselves. */
  fromWidth?: number;
  load: () => Promise<Component<RailProps>>;
};

const loadDriveRail = async () => (await import('#features/drive/index.ts')).DriveRail;

/** Second columns of navigation. A feature whose pages have one adds it here. */
export const rails: Rail[] = [
  {
    address: '/company/drive',
    load: loadDriveRail
  },
  {
    address: '/company/shared-with-me',
    load: loadDriveRail
  },
  {
    address: '/company/archive',
    load: async () => (await import('#features/drive/index.ts')).ArchiveWorkspaceSidebar
  },
  {
    address: '/company/email',
    fromWidth: 1441,
    load: async () => (await import('#features/email/index.ts')).EmailRail
  },
  {
    address: '/company/asset-assurance',
    load: async () => (await import('#features/asset-assurance/index.ts')).PortfolioRail as Component<object>
  }
];

/** The settings lie over the company's home, so no address of their own leads to their column. */
export const settingsRail: Pick<Rail, 'load'> = {
  load: async () => (await import('#features/company-settings/index.ts')).SettingsRail
};

export function railAt(pathname: string, width: number, known = rails) {
  const path = withoutRegion(pathname);
  return known
    .filter(({ address }) => path === address || path.startsWith(`${address}/`))
    .filter(({ fromWidth = 0 }) => width >= fromWidth)
    .sort((a, b) => b.address.length - a.address.length)[0];
}
