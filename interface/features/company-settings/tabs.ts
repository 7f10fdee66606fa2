import type { Component } from 'svelte';
import type { PermissionKey } from '#contract/permissions.ts';
import type { IconName } from '#components/icons.ts';
import type { SettingsPlace } from '#core/addresses.ts';
import type { PlainMessageKey } from '#core/failures.ts';

type Content = () => Promise<Component>;

export type SettingsSubtab = {
  id: string;
  labelKey: PlainMessageKey;
  load: Content;
  /** Its tab is named by an element with this id. */
  tabId?: string;
  /** Where it takes more than its tab. */
  permission?: PermissionKey;
};
export type SettingsTab = {
  id: string;
  /** Another name by which addresses know it. */
  alias?: string;
  labelKey: PlainMessageKey;
  /** What lies inside, in small type below the name. */
  hintKey: PlainMessageKey;
  icon: IconName;
  permission?: PermissionKey;
} & ({ load: Content; subtabs?: undefined } | { load?: undefined; subtabs: SettingsSubtab[] });

/** All that the settings hold. A feature whose settings belong here adds its tab or sub-tab. */
export const settingsTabs: SettingsTab[] = [
  {
    id: 'overview',
    labelKey: 'settings.tabs.overview',
    hintKey: 'settings.hints.overview',
    icon: 'lucide:list-checks',
    permission: 'settings-access',
    load: async () => (await import('./overview/SettingsOverview.svelte')).default
  },
  {
    id: 'company',
    labelKey: 'settings.tabs.company',
    hintKey: 'settings.hints.company',
    icon: 'lucide:building-2',
    permission: 'settings-access',
    load: async () => (await import('./company/CompanyProfilePanel.svelte')).default
  },
  {
    id: 'invoices',
    labelKey: 'settings.tabs.invoices',
    hintKey: 'settings.hints.invoices',
    icon: 'lucide:file-text',
    permission: 'settings-access',
    subtabs: [
      {
        id: 'invoice-style',
        labelKey: 'invoiceStyle.title',
        tabId: 'invoice-customize-tab',
        load: async () => (await import('#features/invoice-style/index.ts')).InvoiceStylePanel
      },
      {
        id: 'numbering',
        labelKey: 'numbering.title',
        load: async () => (await import('#features/invoice-style/index.ts')).NumberingEditor
      }
    ]
  },
  {
    id: 'access',
    labelKey: 'settings.tabs.access',
    hintKey: 'settings.hints.access',
    icon: 'lucide:users',
    permission: 'users-manipulation',
    subtabs: [
      {
        id: 'users',
        labelKey: 'access.users',
        load: async () => (await import('#features/people/index.ts')).CompanyUsersTab
      },
      {
        id: 'audit-logs',
        labelKey: 'auditLogs.title',
        load: async () => (await import('#features/people/index.ts')).AuditLogTable
      },
      {
        id: 'security-events',
        labelKey: 'securityEvents.title',
        load: async () => (await import('#features/people/index.ts')).SecurityEventsTable
      }
    ]
  },
  {
    id: 'archive',
    labelKey: 'settings.tabs.archive',
    hintKey: 'settings.hints.archive',
    icon: 'lucide:archive',
    permission: 'archive-document',
    subtabs: [
      {
        id: 'groups',
        labelKey: 'groups.title',
        load: async () => (await import('#features/archive/index.ts')).DocumentGroupsEditor
      },
      {
        id: 'storages',
        labelKey: 'storages.title',
        load: async () => (await import('#features/archive/index.ts')).StorageLocationsEditor
      },
      {
        id: 'zapisnici',
        labelKey: 'zapisnici.title',
        load: async () => (await import('#features/archive/index.ts')).ZapisniciManager
      },
      {
        id: 'internal-acts',
        labelKey: 'internalAct.tab',
        load: async () => (await import('#features/archive/index.ts')).InternalActsManager
      },
      {
        id: 'archive-settings',
        labelKey: 'delovodnik.title',
        load: async () => (await import('#features/archive/index.ts')).ArchiveSettingsPanel
      }
    ]
  },
  {
    id: 'email',
    labelKey: 'settings.tabs.email',
    hintKey: 'settings.hints.email',
    icon: 'lucide:mail',
    subtabs: [
      {
        id: 'inboxes',
        labelKey: 'emailInboxes.title',
        permission: 'settings-access',
        load: async () => (await import('#features/email/inboxes/index.ts')).InboxSettings
      },
      {
        id: 'email-templates',
        labelKey: 'emailTemplates.title',
        permission: 'settings-access',
        load: async () => (await import('#features/email/templates/index.ts')).EmailTemplateEditor
      },
      {
        id: 'email-signatures',
        labelKey: 'emailSignatures.title',
        permission: 'settings-access',
        load: async () => (await import('#features/email/templates/index.ts')).EmailSignatureEditor
      }
    ]
  },
  {
    id: 'catalogue',
    labelKey: 'settings.tabs.catalogue',
    hintKey: 'settings.hints.catalogue',
    icon: 'lucide:package',
    subtabs: [
      {
        id: 'sellables',
        labelKey: 'sellables.title',
        load: async () => (await import('#features/catalogue/index.ts')).SellablesManager
      },
      {
        id: 'partners',
        labelKey: 'partners.title',
        load: async () => (await import('#features/partners/index.ts')).PartnersManager
      }
    ]
  },
  {
    id: 'integrations',
    alias: 'microsoft365',
    labelKey: 'settings.tabs.integrations',
    hintKey: 'settings.hints.integrations',
    icon: 'lucide:plug',
    permission: 'integrations-manage',
    load: async () => (await import('#features/integrations/index.ts')).IntegrationsHub
  },
  {
    id: 'api',
    labelKey: 'settings.tabs.api',
    hintKey: 'settings.hints.api',
    icon: 'lucide:code',
    permission: 'integrations-manage',
    subtabs: [
      {
        id: 'api-keys',
        labelKey: 'api.keys',
        load: async () => (await import('#features/api-access/index.ts')).ApiKeysPanel
      },
      {
        id: 'webhooks',
        labelKey: 'api.webhooks',
        load: async () => (await import('#features/api-access/index.ts')).WebhooksPanel
      },
      {
        id: 'api-usage',
        labelKey: 'api.usage',
        load: async () => (await import('#features/api-access/index.ts')).ApiUsagePanel
      }
    ]
  },
  {
    id: 'export',
    labelKey: 'settings.tabs.export',
    hintKey: 'settings.hints.export',
    icon: 'lucide:download',
    permission: '*',
    load: async () => (await import('./data-export/DataExportPanel.svelte')).default
  }
];

type MayDo = (permission: PermissionKey) => boolean;
type Found = { tab: SettingsTab; subtab?: SettingsSubtab };

/** What of the settings the user may open. */
export function openTabs(mayDo: MayDo): SettingsTab[] {
  const isOpen = ({ permission }: { permission?: PermissionKey }) => !permission || mayDo(permission);
  return settingsTabs.filter(isOpen).flatMap((tab) => {
    if (!tab.subtabs) return tab;
    const subtabs = tab.subtabs.filter(isOpen);
    return subtabs.length > 0 ? { ...tab, subtabs } : [];
  });
}

/**
 * What an address shows; nothing where the user may not open it. Without a tab, or with one that isn't there any more,
 * it is the first one that he may open.
 */
export function findSettings({ tab: tabId, subtab: subtabId }: SettingsPlace, mayDo: MayDo): Partial<Found> {
  const open = openTabs(mayDo);
  // "partners" and "sellables" are known as tabs too.
  const named = settingsTabs.find(
    ({ id, alias, subtabs }) =>
      id === tabId || (alias && alias === tabId) || subtabs?.some((subtab) => subtab.id === tabId)
  );
  const tab = named ? open.find(({ id }) => id === named.id) : open[0];
  if (!tab) return {};
  const wished = !tabId || tab.id === tabId ? subtabId : named && tabId;
  // The roles are managed above the list of people.
  const id = wished === 'roles' && tab.id === 'access' ? 'users' : wished;
  return { tab, subtab: id ? tab.subtabs?.find((subtab) => subtab.id === id) : tab.subtabs?.[0] };
}
