import type { IntegrationProvider, IntegrationStatus } from '#contract/company.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import type { Region } from '#contract/shapes.ts';
import type { IconName } from '#components/icons.ts';

/** Accounts at Google are their users' own, so the company's snapshot doesn't have them. */
export type ConnectorKey = IntegrationProvider | 'google_calendar' | 'google_contacts';

export type Connector = {
  key: ConnectorKey;
  /** As its maker writes it, in every language. */
  name: string;
  brandIcon: IconName;
  /** Where it is connected and looked after. */
  path: string;
  /** Where it exists only for some. */
  region?: Region;
  permission?: PermissionKey;
  isOurs?: true;
};

/** Which outside systems a company can work with, in the order in which they are shown. */
export const connectors: Connector[] = [
  {
    key: 'biznisoft',
    name: 'BizniSoft',
    brandIcon: 'lucide:database',
    path: '/company/integrations/biznisoft',
    region: 'rs'
  },
  // Its invoices are fetched from the company's home.
  { key: 'sef', name: 'SEF', brandIcon: 'lucide:file-check', path: '/company', region: 'rs' },
  {
    key: 'peppol',
    name: 'Peppol',
    brandIcon: 'lucide:globe',
    path: '/company/integrations/peppol',
    // At home the state's own exchange carries the invoices.
    region: 'eu',
    isOurs: true
  },
  { key: 'sap', name: 'SAP Business One', brandIcon: 'lucide:boxes', path: '/company/integrations/sap' },
  {
    key: 'microsoft_365',
    name: 'Microsoft 365',
    brandIcon: 'mdi:microsoft',
    path: '/company/integrations/microsoft365',
    permission: '*'
  },
  { key: 'google_calendar', name: 'Google Calendar', brandIcon: 'mdi:google', path: '/company/calendar' },
  {
    key: 'google_contacts',
    name: 'Google Contacts',
    brandIcon: 'mdi:google',
    path: '/company/workflows?view=contacts'
  }
];

export type ConnectorStatus = Pick<IntegrationStatus, 'state' | 'last_success_at'>;

export const connectorOf = (key: ConnectorKey) => connectors.find((connector) => connector.key === key)!;
