/*
 * Defines the request that changes how a company's invoices look. The lists of choices, the
 * patterns and the image length limit come from the domain module, so a value added there is
 * accepted here without an edit. A body needs both `style` and `version`, though each field inside
 * `style` may be left out, and `{}` is a valid style.
 */
import Type, { type TSchema } from 'typebox';
import {
  colorPattern,
  fontFamilies,
  headerModes,
  invoiceFontSizes,
  invoiceTemplateIds,
  logoSizes,
  maxStoredImageLength,
  numberPositions,
  storedImagePattern,
  tableHeaderStyles,
  type InvoiceStyle
} from '#domain/invoice-style.ts';
import { CompanyData } from './company.ts';
import { company, endpoint } from './endpoint.ts';

/**
 * Left out and `false` are different inputs, and both pass.
 */
const Choice = Type.Optional(Type.Boolean());
/**
 * Has no separate case for an empty text, as `StoredImage` has: '' passes only if `colorPattern`
 * matches it.
 */
const Color = Type.Optional(Type.String({ pattern: colorPattern }));
/** A PNG or JPEG as a data address; empty for none. */
const StoredImage = Type.Optional(
  Type.Union([
    Type.Literal(''),
    Type.String({ maxLength: maxStoredImageLength, pattern: storedImagePattern })
  ])
);

/**
 * `satisfies` makes compilation fail when a key of `InvoiceStyle` is missing here or an unknown
 * one is added; it compares names only, not value types. At run time `additionalProperties: false`
 * rejects keys not listed.
 */
const Style = Type.Object(
  {
    template_id: Type.Optional(Type.Enum([...invoiceTemplateIds])),
    accent_color: Color,
    secondary_color: Color,
    font_size: Type.Optional(Type.Enum([...invoiceFontSizes])),
    font_family: Type.Optional(Type.Enum([...fontFamilies])),
    show_amount_box: Choice,
    show_logo: Choice,
    show_company_details: Choice,
    show_signature_lines: Choice,
    striped_rows: Choice,
    show_signature_name: Choice,
    show_signature_date: Choice,
    use_facsimile: Choice,
    logo_size: Type.Optional(Type.Enum([...logoSizes])),
    footer_text: Type.Optional(Type.String({ maxLength: 500 })),
    table_header_style: Type.Optional(Type.Enum([...tableHeaderStyles])),
    header_mode: Type.Optional(Type.Enum([...headerModes])),
    number_position: Type.Optional(Type.Enum([...numberPositions])),
    header_image: StoredImage,
    signature_image: StoredImage,
    stamp_image: StoredImage
  } satisfies Record<keyof InvoiceStyle, TSchema>,
  { additionalProperties: false }
);

/** The style lies in the company's record, so the version is that record's. Its pictures are checked as a logo is. */
export const changeInvoiceStyle = endpoint('PUT', '/company/:companyId/invoice-style', {
  access: company.settings('settings-access'),
  body: Type.Object({ style: Style, version: Type.Integer() }),
  answer: CompanyData
});
