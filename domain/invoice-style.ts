/** How a company's invoices look on paper. Page, service and PDF templates read the same choices. */

export const invoiceTemplateIds = [
  'business',
  'minimal',
  'branded',
  'classic',
  'modern',
  'sidebar',
  'editorial',
  'ledger',
  'studio',
  'compact',
  'executive'
] as const;
export type InvoiceTemplateId = (typeof invoiceTemplateIds)[number];

export const fontFamilies = [
  'inter',
  'roboto',
  'sourcesans',
  'ibmplexsans',
  'librefranklin',
  'merriweather',
  'lato',
  'nunitosans'
] as const;
export type FontFamily = (typeof fontFamilies)[number];

export const invoiceFontSizes = ['compact', 'normal', 'spacious'] as const;
export const logoSizes = ['none', 'small', 'medium', 'large'] as const;
/** The template's own table head, one on a light ground, or words above a line. */
export const tableHeaderStyles = ['bold', 'light', 'plain'] as const;
export const headerModes = ['logo', 'letterhead'] as const;
export const numberPositions = ['header', 'details'] as const;

type LogoSize = (typeof logoSizes)[number];
type TableHeaderStyle = (typeof tableHeaderStyles)[number];

/** What a company has chosen. Nothing is needed: whatever is missing follows from the template. */
export type InvoiceStyle = {
  template_id?: InvoiceTemplateId;
  accent_color?: string;
  secondary_color?: string;
  font_size?: (typeof invoiceFontSizes)[number];
  font_family?: FontFamily;
  show_amount_box?: boolean;
  show_logo?: boolean;
  show_company_details?: boolean;
  show_signature_lines?: boolean;
  striped_rows?: boolean;
  show_signature_name?: boolean;
  show_signature_date?: boolean;
  use_facsimile?: boolean;
  logo_size?: LogoSize;
  footer_text?: string;
  table_header_style?: TableHeaderStyle;
  header_mode?: (typeof headerModes)[number];
  number_position?: (typeof numberPositions)[number];
  header_image?: string;
  signature_image?: string;
  stamp_image?: string;
};

export const colorPattern = '^#[0-9A-Fa-f]{6}$';
export const isColor = (text: unknown): text is string =>
  typeof text === 'string' && new RegExp(colorPattern).test(text);

/** The pictures travel with the company's record, so each stays small: some 190 kB as a file. */
export const maxStoredImageLength = 256 * 1024;
export const storedImagePattern = '^data:image/(png|jpeg);base64,[A-Za-z0-9+/]+={0,2}$';
export const isStoredImage = (text: unknown): text is string =>
  typeof text === 'string' &&
  text.length <= maxStoredImageLength &&
  new RegExp(storedImagePattern).test(text);
