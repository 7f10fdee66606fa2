import type { FontFamily, InvoiceTemplateId } from '#domain/invoice-style.ts';

export type InvoiceTemplate = {
  readonly id: InvoiceTemplateId;
  readonly nameKey: `invoiceStyle.templates.${InvoiceTemplateId}.name`;
  readonly descriptionKey: `invoiceStyle.templates.${InvoiceTemplateId}.description`;
  readonly name: string;
  readonly description: string;
  readonly fontFamily: FontFamily;
  readonly fontLabel: string;
  readonly structuralVariant: InvoiceTemplateId;
  readonly defaultSecondaryColor: string;
};

const fontLabels: Record<FontFamily, string> = {
  inter: 'Inter',
  roboto: 'Roboto',
  sourcesans: 'Source Sans 3',
  ibmplexsans: 'IBM Plex Sans',
  librefranklin: 'Libre Franklin',
  merriweather: 'Merriweather',
  lato: 'Lato',
  nunitosans: 'Nunito Sans'
};

const template = (
  id: InvoiceTemplateId,
  name: string,
  fontFamily: FontFamily,
  defaultSecondaryColor: string,
  description: string
): InvoiceTemplate =>
  Object.freeze({
    id,
    nameKey: `invoiceStyle.templates.${id}.name` as const,
    descriptionKey: `invoiceStyle.templates.${id}.description` as const,
    name,
    description,
    fontFamily,
    fontLabel: fontLabels[fontFamily],
    structuralVariant: id,
    defaultSecondaryColor
  });

export const invoiceTemplates: readonly InvoiceTemplate[] = Object.freeze([
  template(
    'business',
    'Business',
    'inter',
    '#202327',
    'A compact layout with a framed table and clearly grouped details.'
  ),
  template(
    'minimal',
    'Minimal',
    'inter',
    '#202327',
    'Open typography, fine rules and a prominent payment total.'
  ),
  template(
    'branded',
    'Branded',
    'inter',
    '#203b57',
    'A full-width company header and coordinated table and total.'
  ),
  template(
    'classic',
    'Classic',
    'roboto',
    '#334155',
    'A familiar, balanced layout for every kind of business.'
  ),
  template('modern', 'Modern', 'inter', '#1e3a5f', 'A crisp color banner with clean, confident sections.'),
  template(
    'sidebar',
    'Sidebar',
    'sourcesans',
    '#475569',
    'A bold vertical brand rail and focused document body.'
  ),
  template(
    'editorial',
    'Editorial',
    'ibmplexsans',
    '#171717',
    'Oversized type and a magazine-inspired information grid.'
  ),
  template(
    'ledger',
    'Ledger',
    'librefranklin',
    '#3f4a57',
    'Accounting rules and precise columns for detail-first teams.'
  ),
  template(
    'studio',
    'Studio',
    'merriweather',
    '#6b4f3a',
    'Warm serif typography with soft, spacious information blocks.'
  ),
  template(
    'compact',
    'Compact',
    'lato',
    '#374151',
    'Dense and practical when invoices contain many line items.'
  ),
  template(
    'executive',
    'Executive',
    'nunitosans',
    '#172033',
    'Strong premium blocks for a polished corporate finish.'
  )
]);

/** Familiar to everybody, so it also stands in for a template that isn't known here. */
const defaultTemplate = invoiceTemplates.find(({ id }) => id === 'classic')!;

export const findTemplate = (id: unknown) =>
  invoiceTemplates.find((template) => template.id === id) ?? defaultTemplate;
