import { currentRegion } from '#core/addresses.ts';
import { translate } from '#core/language.svelte.ts';
import { invoiceAddresses } from './addresses.ts';

/** The way to an invoice's page: the list in which it stands. Companies abroad have one list for all. */
export const listPath = ({ isForeign }: { isForeign: boolean }) => [
  isForeign && currentRegion() === 'rs'
    ? { label: translate('invoices.foreignSalesTitle'), href: invoiceAddresses.foreignList() }
    : { label: translate('invoices.salesTitle'), href: invoiceAddresses.list() }
];
