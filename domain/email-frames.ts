/** How a company's outgoing mail looks: the frame around the message, and the signature below it. */

export const mailColors = [
  { id: 'blue', hex: '#4a82b0' },
  { id: 'teal', hex: '#0b4a58' },
  { id: 'green', hex: '#2f7d4f' },
  { id: 'olive', hex: '#77772b' },
  { id: 'orange', hex: '#b85a1b' },
  { id: 'red', hex: '#a8323a' },
  { id: 'violet', hex: '#6b5298' },
  { id: 'gray', hex: '#4b5563' }
] as const;

/** Where the first of a stack is missing, as in most mail programs, the next one is close to it. */
export const mailFonts = [
  { key: 'inter', label: 'Inter', stack: "Inter, 'Segoe UI', Roboto, Arial, sans-serif" },
  { key: 'arial', label: 'Arial', stack: 'Arial, Helvetica, sans-serif' },
  { key: 'verdana', label: 'Verdana', stack: 'Verdana, Geneva, sans-serif' },
  { key: 'georgia', label: 'Georgia', stack: "Georgia, 'Times New Roman', serif" }
] as const;

export const templateLayouts = ['classic', 'band', 'plain'] as const;
export const signatureStyles = ['simple', 'line', 'compact'] as const;

export type TemplateSettings = {
  layout: (typeof templateLayouts)[number];
  accent_color: string;
  font: string;
  show_logo: boolean;
  show_company_info: boolean;
  show_footer_divider: boolean;
};
export type TemplateContent = TemplateSettings & {
  company_name: string;
  address: string;
  phone: string;
  website: string;
  footer_text: string;
};

export type SignatureSettings = {
  full_name: string;
  style: (typeof signatureStyles)[number];
  accent_color: string;
};
export type SignatureContent = SignatureSettings & { title: string; phone: string };

/** Only what is offered gets into the HTML. */
const knownColor = (color: unknown) => (mailColors.find(({ hex }) => hex === color) ?? mailColors[0]).hex;
const knownFont = (font: unknown) => mailFonts.find(({ key }) => key === font) ?? mailFonts[0];
const oneOf = <Value extends string>(values: readonly Value[], value: unknown) =>
  values.find((known) => known === value) ?? values[0]!;

const signs: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  // Else a company's text could pass for a place that is filled later.
  '{': '&#123;'
};
const escape = (text: string) => text.trim().replace(/[&<>"'{]/g, (sign) => signs[sign]!);
const escapeLines = (text: string) => escape(text).replace(/\r?\n/g, '<br>');

/** The choices that a frame was made of travel in an attribute of its own HTML. */
function readAttribute(html: string, name: string): Record<string, unknown> {
  try {
    const written = new RegExp(`${name}="([^"]*)"`).exec(html)?.[1] ?? '';
    const settings: unknown = JSON.parse(decodeURIComponent(written));
    return typeof settings === 'object' && settings !== null ? { ...settings } : {};
  } catch {
    return {};
  }
}
const writeAttribute = (name: string, settings: object) =>
  `${name}="${encodeURIComponent(JSON.stringify(settings))}"`;

export function readTemplateSettings(html: string): TemplateSettings {
  const settings = readAttribute(html, 'data-settings');
  return {
    layout: oneOf(templateLayouts, settings.layout),
    accent_color: knownColor(settings.accent_color),
    font: knownFont(settings.font).key,
    show_logo: settings.show_logo !== false,
    show_company_info: settings.show_company_info !== false,
    show_footer_divider: settings.show_footer_divider !== false
  };
}

/** With "{{LOGO_URL}}" and "{{BODY}}" for whoever sends it. Tables, because mail programs know little else. */
export function buildTemplate(content: TemplateContent) {
  const { layout, show_logo, show_company_info, show_footer_divider } = content;
  const color = knownColor(content.accent_color);
  const { key: font, stack } = knownFont(content.font);
  const settings: TemplateSettings = {
    layout,
    accent_color: color,
    font,
    show_logo,
    show_company_info,
    show_footer_divider
  };
  const padding = layout === 'plain' ? 0 : 32;
  const row = (style: string, inner: string) => `<tr><td style="${style}">${inner}</td></tr>`;
  const logo = show_logo
    ? '<img src="{{LOGO_URL}}" alt="" height="40" style="display:block;height:40px;width:auto;border:0">'
    : '';
  const name = show_company_info ? escape(content.company_name) : '';
  const head = {
    classic:
      row(`padding:24px ${padding}px 16px`, logo) +
      row(`padding:0 ${padding}px`, `<div style="border-top:2px solid ${color}"></div>`),
    band:
      row(
        `padding:14px ${padding}px;background:${color};color:#ffffff;font-family:${stack};font-size:16px;font-weight:bold`,
        name || '&nbsp;'
      ) + (logo && row(`padding:20px ${padding}px 0`, logo)),
    plain: logo && row(`padding:0 ${padding}px 16px`, logo)
  }[oneOf(templateLayouts, layout)];
  const body = row(
    `padding:24px ${padding}px;font-family:${stack};font-size:15px;line-height:1.55;color:#1f2937`,
    '{{BODY}}'
  );
  return (
    `<!doctype html><html><body style="margin:0;padding:0;background:#ffffff">` +
    `<table role="presentation" width="100%" cellpadding="0" cellspacing="0" ${writeAttribute('data-settings', settings)} style="max-width:640px">` +
    `${head}${body}${footerRows(content, padding, stack)}</table></body></html>`
  );
}

function footerRows(content: TemplateContent, padding: number, stack: string) {
  const { company_name, address, phone, website, footer_text } = content;
  const info = [company_name, address, phone, website].map(escape).filter(Boolean).join(' · ');
  const lines = [content.show_company_info && info, escapeLines(footer_text)].filter(Boolean);
  const divider = content.show_footer_divider
    ? `<tr><td style="padding:0 ${padding}px"><div style="border-top:1px solid #e5e7eb"></div></td></tr>`
    : '';
  if (lines.length === 0) return divider;
  const spans = lines.map((line) => `<span style="color:#9ca3af">${line}</span>`).join('<br>');
  return `${divider}<tr><td style="padding:20px ${padding}px 24px;font-family:${stack};font-size:12px;line-height:1.6;color:#9ca3af;text-align:center">${spans}</td></tr>`;
}

/** Without a logo nothing stands in its place. The message has one place, however many a template names. */
export const fillTemplate = (html: string, { logo, body }: { logo: string; body: string }) =>
  (logo
    ? html.replaceAll('{{LOGO_URL}}', () => logo)
    : html.replace(/<img\b[^<>]*>/gi, (tag) => (tag.includes('{{LOGO_URL}}') ? '' : tag))
  ).replace('{{BODY}}', () => body);

export function readSignatureSettings(content: string, name: string): SignatureSettings {
  const settings = readAttribute(content, 'data-sig-settings');
  return {
    full_name: typeof settings.full_name === 'string' && settings.full_name ? settings.full_name : name,
    style: oneOf(signatureStyles, settings.style),
    accent_color: knownColor(settings.accent_color)
  };
}

export function buildSignature({ full_name, style, accent_color, title, phone }: SignatureContent) {
  const color = knownColor(accent_color);
  const settings: SignatureSettings = {
    full_name,
    style: oneOf(signatureStyles, style),
    accent_color: color
  };
  const name = `<strong style="color:${color}">${escape(full_name)}</strong>`;
  const facts = [title, phone].map(escape).filter(Boolean);
  const inner = style === 'compact' ? [name, ...facts].join(' · ') : [name, ...facts].join('<br>');
  const look = style === 'line' ? `padding-left:12px;border-left:3px solid ${color};` : '';
  return `<div ${writeAttribute('data-sig-settings', settings)} style="${look}font-size:14px;line-height:1.5;color:#4b5563">${inner}</div>`;
}

/** Begins the message that is answered or passed on, below the writer's own words. */
export const quoteStart = '<div data-quoted="message">';

export function splitQuote(html: string) {
  const start = html.indexOf(quoteStart);
  return start < 0 ? { own: html, quote: '' } : { own: html.slice(0, start), quote: html.slice(start) };
}
