import { findTarget } from './elements.ts';
import type { TourContext, TourDefinition } from './steps.ts';

const firstInvoice = { page: '/company/invoices/add/380', euPage: '/company/invoices/add/foreign' };

/** Whoever works with documents alone is led from these pages to the drive. */
const hasBusinessPages = ({ layoutMode }: TourContext) => layoutMode !== 'documents';

export const tours: TourDefinition[] = [
  {
    id: 'workspace',
    titleKey: 'tour.workspace.title',
    steps: [
      {
        titleKey: 'tour.workspace.newDocument.title',
        descKey: 'tour.workspace.newDocument.text',
        target: '#new-document-trigger',
        // Not everybody may add documents.
        when: () => findTarget(document, '#new-document-trigger') !== null
      },
      {
        titleKey: 'tour.workspace.menu.title',
        descKey: 'tour.workspace.menu.text',
        target: 'aside nav ul',
        layouts: ['business']
      },
      {
        titleKey: 'tour.workspace.menu.title',
        descKey: 'tour.workspace.menu.documentsText',
        target: 'aside nav ul:has(> li a[href$="/company/drive"])',
        layouts: ['documents']
      },
      {
        titleKey: 'tour.workspace.companies.title',
        descKey: 'tour.workspace.companies.text',
        target: 'aside > a[href="/?manual=true"]'
      },
      {
        titleKey: 'tour.workspace.notifications.title',
        descKey: 'tour.workspace.notifications.text',
        target: '#notifications-bell'
      },
      {
        titleKey: 'tour.workspace.help.title',
        descKey: 'tour.workspace.help.text',
        target: '#help-menu-trigger'
      }
    ]
  },
  {
    id: 'first-invoice',
    titleKey: 'tour.firstInvoice.title',
    isAvailable: hasBusinessPages,
    steps: [
      {
        titleKey: 'tour.firstInvoice.partner.title',
        descKey: 'tour.firstInvoice.partner.text',
        euDescKey: 'tour.firstInvoice.partner.euText',
        page: '/company/partners',
        target: 'main .primary'
      },
      {
        titleKey: 'tour.firstInvoice.item.title',
        descKey: 'tour.firstInvoice.item.text',
        page: '/company/sellables',
        target: 'main .primary'
      },
      {
        titleKey: 'tour.firstInvoice.buyer.title',
        descKey: 'tour.firstInvoice.buyer.text',
        ...firstInvoice,
        target: 'main section'
      },
      {
        titleKey: 'tour.firstInvoice.lines.title',
        descKey: 'tour.firstInvoice.lines.text',
        ...firstInvoice,
        target: 'main table'
      },
      {
        titleKey: 'tour.firstInvoice.issue.title',
        descKey: 'tour.firstInvoice.issue.text',
        ...firstInvoice,
        target: 'main header .primary'
      }
    ]
  },
  {
    id: 'exchange',
    titleKey: 'tour.exchange.title',
    isAvailable: (context) => context.region !== 'eu' && hasBusinessPages(context),
    steps: [
      {
        titleKey: 'tour.exchange.statuses.title',
        descKey: 'tour.exchange.statuses.text',
        page: '/company/domace/invoices',
        target: 'main thead'
      },
      {
        titleKey: 'tour.exchange.sync.title',
        descKey: 'tour.exchange.sync.text',
        page: '/company/domace/invoices',
        target: 'main header .outlined'
      },
      {
        titleKey: 'tour.exchange.key.title',
        descKey: 'tour.exchange.key.text',
        when: ({ sefConfigured }) => sefConfigured === false
      }
    ]
  }
];
