import type { Region } from '#contract/shapes.ts';
import { appEventBus } from '#core/app-events.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { receivedNews } from '#features/drive/index.ts';
import { notificationStore } from '#features/notifications/index.ts';
import { bizniSoftLink } from './biznisoft-link.svelte.ts';
import { countWaitingDeliveries } from './delivery-news.ts';
import { countDriveNews } from './drive-news.ts';
import { mailNews } from './mail-news.svelte.ts';
import { findCurrentEntry, type NavItem } from './model.ts';

/** All that the sidebar can show, in its usual order. A page that is new in the application adds its entry here. */
export const navigationRegistry: NavItem[] = [
  {
    key: 'accountant',
    labelKey: 'knjigovodja.title',
    isOffered: () => companyStore.access?.company_type === 'accountant',
    items: [
      {
        key: 'accountant-companies',
        id: 'accountant-companies',
        href: '/company/accountant',
        icon: 'lucide:building-2',
        labelKey: 'knjigovodja.companies'
      },
      {
        key: 'accountant-clients',
        id: 'accountant-clients',
        href: '/company/accountant/clients',
        icon: 'lucide:users',
        labelKey: 'knjigovodja.clients'
      },
      {
        key: 'accountant-invoices',
        id: 'accountant-invoices',
        href: '/company/accountant/invoices',
        icon: 'lucide:receipt-text',
        labelKey: 'nav.short.clientInvoices'
      },
      {
        key: 'accountant-documents',
        id: 'accountant-documents',
        href: '/company/accountant/documents',
        icon: 'lucide:file-search',
        labelKey: 'nav.short.clientDocuments'
      }
    ]
  },
  {
    key: 'company',
    labelKey: 'nav.sections.company',
    items: [
      {
        key: 'home',
        id: 'home',
        href: '/company',
        family: 'frame',
        icon: 'lucide:house',
        labelKey: 'nav.home'
      },
      {
        key: 'calendar',
        id: 'calendar',
        href: '/company/calendar',
        icon: 'lucide:calendar-days',
        labelKey: 'calendar.title'
      },
      {
        key: 'notes',
        id: 'notes',
        href: '/company/notes',
        icon: 'lucide:sticky-note',
        labelKey: 'notes.title',
        membersOnly: true
      }
    ]
  },
  {
    key: 'invoicing',
    labelKey: 'nav.sections.invoicing',
    items: [
      {
        key: 'sales-invoices',
        id: 'sales-invoices',
        href: '/company/domace/invoices',
        family: 'invoices',
        module: 'invoicing',
        contains: ['/company/invoices'],
        icon: 'lucide:file-output',
        labelKey: 'invoices.salesTitle',
        regions: ['rs']
      },
      {
        key: 'foreign-sales-invoices',
        id: 'foreign-sales-invoices',
        href: '/company/strane/invoices',
        family: 'invoices',
        module: 'invoicing',
        // In Serbia the other forms belong to the list above.
        contains: ['/company/invoices/add/foreign', '/company/invoices/edit/foreign', '/company/invoices'],
        icon: 'lucide:globe',
        labelKeyByRegion: { rs: 'invoices.foreignSalesTitle', eu: 'invoices.salesTitle' }
      },
      {
        key: 'purchase-invoices',
        id: 'purchase-invoices',
        href: '/company/domace/purchases',
        family: 'invoices',
        module: 'invoicing',
        icon: 'lucide:file-input',
        labelKey: 'purchases.title',
        regions: ['rs']
      },
      {
        key: 'foreign-purchase-invoices',
        id: 'foreign-purchase-invoices',
        href: '/company/strane/purchases',
        family: 'invoices',
        module: 'invoicing',
        icon: 'lucide:coins',
        labelKeyByRegion: { rs: 'nav.short.foreignPurchases', eu: 'purchases.title' }
      },
      {
        key: 'advances',
        id: 'advances',
        href: '/company/domace/advances',
        family: 'invoices',
        module: 'invoicing',
        icon: 'lucide:wallet',
        labelKey: 'advanceTracking.title'
      },
      {
        key: 'invoice-templates',
        id: 'invoice-templates',
        href: '/company/domace/templates',
        family: 'invoices',
        module: 'invoicing',
        icon: 'lucide:copy',
        labelKey: 'invoiceTemplates.title',
        regions: ['rs']
      },
      {
        key: 'foreign-invoice-templates',
        id: 'foreign-invoice-templates',
        href: '/company/strane/templates',
        family: 'invoices',
        module: 'invoicing',
        icon: 'lucide:copy',
        labelKey: 'invoiceTemplates.title',
        regions: ['eu']
      },
      {
        key: 'partners',
        id: 'partners',
        href: '/company/partners',
        family: 'partners',
        icon: 'lucide:users',
        labelKey: 'partners.title'
      },
      {
        key: 'sellables',
        id: 'sellables',
        href: '/company/sellables',
        family: 'articles',
        icon: 'lucide:package',
        labelKey: 'sellables.title'
      },
      {
        key: 'invoice-style',
        id: 'invoice-style',
        href: '/company/settings?tab=invoices&subtab=invoice-style',
        family: 'settings',
        module: 'invoicing',
        icon: 'lucide:palette',
        labelKey: 'invoiceStyle.title',
        permission: 'settings-access'
      },
      {
        key: 'numbering',
        id: 'numbering',
        href: '/company/settings?tab=invoices&subtab=numbering',
        family: 'settings',
        module: 'invoicing',
        icon: 'lucide:hash',
        labelKey: 'numbering.title',
        permission: 'settings-access'
      }
    ]
  },
  {
    key: 'documents',
    labelKey: 'nav.sections.documents',
    items: [
      {
        key: 'drive',
        id: 'drive',
        href: '/company/drive',
        family: 'drive',
        contains: ['/company/shared-with-me'],
        icon: 'lucide:hard-drive',
        labelKey: 'drive.title',
        countWaiting: countDriveNews,
        changes: () => receivedNews.changes
      },
      {
        key: 'archive',
        id: 'archive',
        href: '/company/documents',
        family: 'archive',
        contains: [
          '/company/archive',
          '/company/arhiva',
          '/company/delovodnik',
          '/company/deadlines',
          '/company/duplicates'
        ],
        icon: 'lucide:archive',
        labelKey: 'archive.title',
        permission: 'archive-document'
      },
      {
        key: 'email',
        id: 'email',
        href: '/company/email',
        contains: ['/company/smart-inbox'],
        icon: 'lucide:mail',
        labelKey: 'email.title',
        isOffered: mailNews.isOffered,
        countWaiting: mailNews.count,
        changes: () => [notificationStore.looks, appEventBus.last]
      },
      {
        key: 'automations',
        id: 'automations',
        href: '/company/workflows',
        icon: 'lucide:workflow',
        labelKey: 'automations.title',
        countWaiting: countWaitingDeliveries,
        changes: () => appEventBus.last
      },
      {
        key: 'real-estate',
        id: 'real-estate',
        href: '/company/asset-assurance',
        family: 'portfolio',
        module: 'asset_assurance',
        icon: 'lucide:building-2',
        labelKey: 'assetAssurance.title',
        permission: 'asset-assurance-read'
      }
    ]
  },
  {
    key: 'goods',
    labelKey: 'nav.sections.goods',
    items: [
      {
        key: 'despatch',
        id: 'despatch',
        href: '/company/otpremnice/OUT',
        family: 'invoices',
        module: 'despatch',
        contains: ['/company/otpremnice', '/company/prijemnice', '/company/otpremnica'],
        icon: 'lucide:truck',
        labelKey: 'despatch.title'
      },
      {
        key: 'inventory',
        id: 'inventory',
        href: '/company/inventory',
        family: 'stock',
        module: 'inventory',
        icon: 'lucide:warehouse',
        labelKey: 'inventoryPage.title'
      },
      {
        key: 'biznisoft',
        id: 'biznisoft',
        href: '/company/integrations/biznisoft',
        icon: 'lucide:database',
        label: 'BizniSoft',
        permissionAny: ['settings-access', 'integrations-manage'],
        isOffered: bizniSoftLink.isOffered
      },
      {
        key: 'expenses',
        id: 'expenses',
        href: '/company/fiscal-receipts',
        family: 'invoices',
        contains: ['/company/spending'],
        icon: 'lucide:receipt-text',
        labelKey: 'fiscal.title',
        regions: ['rs']
      },
      {
        key: 'payables',
        id: 'payables',
        href: '/company/ap',
        family: 'invoices',
        icon: 'lucide:landmark',
        labelKey: 'accountsPayable.title',
        permissionAny: ['ap-cases-read', 'ap-approvals-decide']
      }
    ]
  }
];

/** The settings lead there, and sometimes an old link of somebody who has no right to them. */
const connections: NavItem = {
  key: 'connections',
  items: [
    { key: 'sap', href: '/company/integrations/sap', permission: 'integrations-manage' },
    { key: 'peppol', href: '/company/integrations/peppol', permission: 'integrations-manage' },
    { key: 'microsoft365', href: '/company/integrations/microsoft365', permission: '*' }
  ]
};

/** What decides who may open the page at an address. */
export const entryAt = (address: string) => findCurrentEntry([...navigationRegistry, connections], address);

function pagesOf(region: Region) {
  const entries = navigationRegistry.flatMap((section) => section.items ?? []);
  return entries
    .flatMap((entry) => [entry, ...(entry.children ?? [])])
    .filter((page) => page.id && (!page.regions || page.regions.includes(region)));
}

export const pageById = (id: string, region: Region) => pagesOf(region).find((page) => page.id === id);
export const pageByHref = (href: string, region: Region) =>
  pagesOf(region).find((page) => page.href === href);
