import { isColor, isStoredImage, type InvoiceStyle } from '#domain/invoice-style.ts';
import { inkOf, textOn } from './colors.ts';
import { findTemplate } from './templates.ts';

export const defaultAccent = '#64748b';
const scales: Record<string, number> = { compact: 0.85, normal: 1, spacious: 1.15 };

const readImage = (image: unknown) => (isStoredImage(image) ? image : '');

/** What stands around an invoice, and around a paper dispatch note just the same. */
export function resolveLetterheadStyle(style: InvoiceStyle) {
  return {
    headerMode: style.header_mode === 'letterhead' ? ('letterhead' as const) : ('logo' as const),
    headerImage: readImage(style.header_image),
    signatureImage: readImage(style.signature_image),
    stampImage: readImage(style.stamp_image),
    showCompanyDetails: style.show_company_details !== false,
    numberPosition: style.number_position === 'header' ? ('header' as const) : ('details' as const),
    showSignatureName: style.show_signature_name === true,
    showSignatureDate: style.show_signature_date === true,
    useFacsimile: style.use_facsimile === true
  };
}

/** Everything that a layout needs to know, with the template's own choices where the company made none. */
export function resolveInvoiceStyle(stored: InvoiceStyle | null | undefined) {
  const style = stored ?? {};
  const template = findTemplate(style.template_id);
  const accent = isColor(style.accent_color) ? style.accent_color : defaultAccent;
  const secondary = isColor(style.secondary_color) ? style.secondary_color : template.defaultSecondaryColor;
  return {
    ...resolveLetterheadStyle(style),
    accent,
    accentInk: inkOf(accent),
    onAccent: textOn(accent, secondary),
    secondary,
    secondaryInk: inkOf(secondary),
    onSecondary: textOn(secondary),
    scale: scales[style.font_size ?? ''] ?? 1,
    showAmountBox: style.show_amount_box !== false,
    logoSize: style.logo_size || (style.show_logo === false ? ('none' as const) : ('small' as const)),
    footerText: style.footer_text || '',
    templateId: template.id,
    variant: template.structuralVariant,
    fontFamily: template.fontFamily,
    tableHeaderStyle: style.table_header_style || ('bold' as const),
    showSignatureLines: style.show_signature_lines === true,
    stripedRows: style.striped_rows === true
  };
}
export type ResolvedInvoiceStyle = ReturnType<typeof resolveInvoiceStyle>;
