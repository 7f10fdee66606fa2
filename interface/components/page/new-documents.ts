import type { IconName } from '#components/icons.ts';
import { currentRegion } from '#core/addresses.ts';
import type { MessageKey } from '#core/language.svelte.ts';
import type { Modules } from '#contract/company.ts';
import type { Region } from '#contract/shapes.ts';

type NewDocument = {
  key: string;
  labelKey: MessageKey;
  icon: IconName;
  href: string;
  regions?: Region[];
};

/** What a company can write, by the module that it needs. A form that is new in the application adds its entry here. */
export const newDocuments: Record<'invoicing' | 'despatch', NewDocument[]> = {
  invoicing: [
    {
      key: 'invoice',
      labelKey: 'invoices.types.380',
      icon: 'lucide:file-text',
      href: '/company/invoices/add/380',
      regions: ['rs']
    },
    {
      key: 'invoice',
      labelKey: 'invoices.types.380',
      icon: 'lucide:file-text',
      href: '/company/invoices/add/foreign',
      regions: ['eu']
    },
    {
      key: 'advance-invoice',
      labelKey: 'invoices.types.386',
      icon: 'lucide:wallet',
      href: '/company/invoices/add/386'
    },
    {
      key: 'credit-note',
      labelKey: 'invoices.types.381',
      icon: 'lucide:file-minus',
      href: '/company/invoices/add/381'
    },
    {
      key: 'debit-note',
      labelKey: 'invoices.types.383',
      icon: 'lucide:file-plus',
      href: '/company/invoices/add/383'
    },
    {
      key: 'proforma',
      labelKey: 'invoices.types.p380',
      icon: 'lucide:file-clock',
      href: '/company/invoices/add/p380',
      regions: ['rs']
    },
    {
      key: 'proforma',
      labelKey: 'invoices.types.p380',
      icon: 'lucide:file-clock',
      href: '/company/invoices/add/foreign?kind=proforma',
      regions: ['eu']
    },
    {
      key: 'foreign-invoice',
      labelKey: 'invoices.foreignInvoice',
      icon: 'lucide:globe',
      href: '/company/invoices/add/foreign',
      regions: ['rs']
    },
    {
      key: 'foreign-proforma',
      labelKey: 'invoices.foreignProforma',
      icon: 'lucide:file-clock',
      href: '/company/invoices/add/foreign?kind=proforma',
      regions: ['rs']
    }
  ],
  despatch: [
    {
      key: 'despatch',
      labelKey: 'preview.titles.despatch',
      icon: 'lucide:truck',
      href: '/company/otpremnice/add',
      regions: ['rs']
    },
    {
      key: 'paper-despatch',
      labelKey: 'despatch.paper.editTitle',
      icon: 'lucide:file-text',
      href: '/company/otpremnice/paper'
    }
  ]
};

/** The usual invoice's form. European companies write foreign invoices only. */
export const newInvoicePath = () => `/company/invoices/add/${currentRegion() === 'eu' ? 'foreign' : '380'}`;

export function newDocumentGroups(region: Region, modules: Modules | null) {
  return (['invoicing', 'despatch'] as const)
    .filter((module) => !modules || modules[module] === true)
    .map((module) => ({
      module,
      entries: newDocuments[module].filter(({ regions }) => !regions || regions.includes(region))
    }))
    .filter(({ entries }) => entries.length > 0);
}
