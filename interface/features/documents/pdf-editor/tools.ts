import {
  PdfAnnotationSubtype as Kind,
  PdfStandardFont as Font,
  PdfTextAlignment,
  type PdfAnnotationObject
} from '@embedpdf/models';

/** The viewer's own names, and "cover"; "select" is none of its tools. */
export type Tool =
  | 'select'
  | 'highlight'
  | 'underline'
  | 'strikeout'
  | 'ink'
  | 'inkHighlighter'
  | 'square'
  | 'circle'
  | 'line'
  | 'lineArrow'
  | 'textComment'
  | 'freeText'
  | 'cover'
  | FieldTool
  | 'redact';
export type FieldTool = 'formTextField' | 'formCheckbox' | 'formRadioButton' | 'formCombobox' | 'formListbox';
export const fieldTools: Tool[] = [
  'formTextField',
  'formCheckbox',
  'formRadioButton',
  'formCombobox',
  'formListbox'
];

/** How something on a page looks. Text has no line, and lines have no font. */
export type Look = {
  color: string;
  opacity: number;
  strokeWidth: number;
  family: 'sans' | 'serif' | 'mono';
  isBold: boolean;
  isItalic: boolean;
  isUnderlined: boolean;
  isStruckThrough: boolean;
  fontSize: number;
  textAlign: PdfTextAlignment;
};

export const colors = [
  '#ffd83d',
  '#8fdc7a',
  '#7cc7ff',
  '#ff9fb0',
  '#0f252a',
  '#155aa7',
  '#146d34',
  '#b3161c'
];
export const alignments = [
  [PdfTextAlignment.Left, 'lucide:align-left', 'toolbar.alignLeft'],
  [PdfTextAlignment.Center, 'lucide:align-center', 'toolbar.alignCenter'],
  [PdfTextAlignment.Right, 'lucide:align-right', 'toolbar.alignRight']
] as const;

/** Regular, bold, italic, both. */
const fonts = {
  sans: [Font.Helvetica, Font.Helvetica_Bold, Font.Helvetica_Oblique, Font.Helvetica_BoldOblique],
  serif: [Font.Times_Roman, Font.Times_Bold, Font.Times_Italic, Font.Times_BoldItalic],
  mono: [Font.Courier, Font.Courier_Bold, Font.Courier_Oblique, Font.Courier_BoldOblique]
};

export function readFont(font: Font): Pick<Look, 'family' | 'isBold' | 'isItalic'> {
  const family = (['serif', 'mono'] as const).find((other) => fonts[other].includes(font)) ?? 'sans';
  const cut = fonts[family].indexOf(font);
  return { family, isBold: cut === 1 || cut === 3, isItalic: cut >= 2 };
}

/** The viewer knows no lines below text or through it, but keeps what else is said of it. */
export function readRules({ custom }: Partial<PdfAnnotationObject>) {
  const { isUnderlined, isStruckThrough } = (custom ?? {}) as Partial<Look>;
  return { isUnderlined: isUnderlined === true, isStruckThrough: isStruckThrough === true };
}

const fontOf = ({ family, isBold, isItalic }: Look) => fonts[family][(isBold ? 1 : 0) + (isItalic ? 2 : 0)]!;

const markup: Kind[] = [Kind.HIGHLIGHT, Kind.UNDERLINE, Kind.STRIKEOUT, Kind.SQUIGGLY];
const lines: Kind[] = [Kind.INK, Kind.SQUARE, Kind.CIRCLE, Kind.LINE, Kind.POLYLINE, Kind.POLYGON];

/** What can be set of it. */
export const hasLook = (kind: Kind) =>
  markup.includes(kind) || lines.includes(kind) || kind === Kind.FREETEXT;
export const hasLine = (kind: Kind) => lines.includes(kind);

/** A look in the viewer's own words, which differ from kind to kind. */
export function patchFor(kind: Kind, look: Look): Partial<PdfAnnotationObject> {
  const { color, opacity, strokeWidth, fontSize, textAlign, isUnderlined, isStruckThrough } = look;
  if (kind === Kind.FREETEXT) {
    const custom = { isUnderlined, isStruckThrough };
    return { fontColor: color, fontFamily: fontOf(look), fontSize, textAlign, opacity, custom } as object;
  }
  if (markup.includes(kind)) return { strokeColor: color, color, opacity } as object;
  if (lines.includes(kind)) return { strokeColor: color, strokeWidth, opacity } as object;
  return {};
}

export function lookOf(annotation: Partial<PdfAnnotationObject>): Partial<Look> {
  const known = annotation as Record<string, unknown>;
  const { opacity, strokeWidth, fontSize, textAlign, fontFamily } = known;
  const color = annotation.type === Kind.FREETEXT ? known.fontColor : (known.strokeColor ?? known.color);
  const look = {
    color: typeof color === 'string' ? color.toLowerCase() : undefined,
    opacity,
    strokeWidth,
    fontSize,
    textAlign,
    ...(typeof fontFamily === 'number' && { ...readFont(fontFamily), ...readRules(annotation) })
  };
  return Object.fromEntries(Object.entries(look).filter(([, value]) => value !== undefined));
}

const toolKinds: Partial<Record<Tool, Kind>> = {
  highlight: Kind.HIGHLIGHT,
  underline: Kind.UNDERLINE,
  strikeout: Kind.STRIKEOUT,
  ink: Kind.INK,
  square: Kind.SQUARE,
  circle: Kind.CIRCLE,
  line: Kind.LINE,
  lineArrow: Kind.LINE,
  freeText: Kind.FREETEXT
};
export const kindOf = (tool: Tool) => toolKinds[tool];

/** Text has a look of its own; all that is drawn shares one. */
export const toolsLike = (kind: Kind) =>
  (Object.entries(toolKinds) as [Tool, Kind][]).filter(
    ([, other]) => (other === Kind.FREETEXT) === (kind === Kind.FREETEXT)
  );
