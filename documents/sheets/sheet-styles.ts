import type { IBorderData, IBorderStyleData, IStyleData, Nullable } from '@univerjs/presets';
import type { Element } from '@xmldom/xmldom';
import { childNamed, copyOf, elementsOf, parseXml, writeXml } from '../xml-tree.ts';
import { ownFont, withFallback } from './fonts.ts';
import type { SheetPackage } from './sheet-package.ts';

const path = 'xl/styles.xml';
const borderStyles = `none thin hair dotted dashed dashDot dashDotDot double medium mediumDashed mediumDashDot
  mediumDashDotDot slantDashDot thick`.split(/\s+/);
const sides = { l: 'left', r: 'right', t: 'top', b: 'bottom' } as const;
const horizontal = ['', 'left', 'center', 'right', 'justify'];
const vertical = ['', 'top', 'center', 'bottom'];
const wrapped = 3;

/** Formats that files name by their number only. */
const builtInFormats: Record<number, string> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  12: '# ?/?',
  13: '# ??/??',
  14: 'dd.mm.yyyy',
  15: 'd-mmm-yy',
  16: 'd-mmm',
  17: 'mmm-yy',
  18: 'h:mm AM/PM',
  19: 'h:mm:ss AM/PM',
  20: 'h:mm',
  21: 'h:mm:ss',
  22: 'dd.mm.yyyy h:mm',
  37: '#,##0;(#,##0)',
  38: '#,##0;[Red](#,##0)',
  39: '#,##0.00;(#,##0.00)',
  40: '#,##0.00;[Red](#,##0.00)',
  45: 'mm:ss',
  46: '[h]:mm:ss',
  47: 'mm:ss.0',
  48: '##0.0E+0',
  49: '@'
};

const attribute = (element: Element | undefined, name: string) => element?.getAttribute(name) ?? undefined;
const valueOf = (parent: Element | undefined, name: string) => attribute(childNamed(parent, name), 'val');
const isOn = (parent: Element, name: string) => {
  const element = childNamed(parent, name);
  return element !== undefined && !['0', 'false', 'none'].includes(attribute(element, 'val') ?? '');
};

/** The formats of a workbook: read for the editor, and extended by those that the user makes. */
export class SheetStyles {
  readonly #file: SheetPackage;
  readonly #root: Element;
  readonly #themeColors: string[];
  readonly #read: IStyleData[];
  readonly #made = new Map<string, number>();

  constructor(file: SheetPackage) {
    this.#file = file;
    this.#root = parseXml(file.read(path) || emptyStyles).documentElement!;
    this.#themeColors = readThemeColors(file.read('xl/theme/theme1.xml'));
    this.#read = this.#list('cellXfs').map((format) => this.#describe(format));
  }

  /** By the names that `numberOf` knows again. */
  get all(): Record<string, IStyleData> {
    return Object.fromEntries(this.#read.map((style, index) => [`x${index}`, style]));
  }

  /**
   * The number of a style in the file. One that the user changed keeps all that the editor doesn't know of `before`,
   * such as indents and protection.
   */
  numberOf(style: Nullable<string | IStyleData>, styles: Record<string, Nullable<IStyleData>>, before = 0) {
    const own = typeof style === 'string' && /^x\d+$/.test(style) ? Number(style.slice(1)) : undefined;
    const named = own === undefined ? (typeof style === 'string' ? styles[style] : style) : this.#read[own];
    if (!named) return 0;
    // Cells without a style of their own look like the first one, and the editor names only what differs: no font.
    const wanted = before && named.ff ? named : { ...this.#read[0], ...named };
    // To the editor two styles are one when they look alike, and it names either.
    if (JSON.stringify(wanted) === JSON.stringify(this.#read[before])) return before;
    if (own !== undefined && !before) return own;
    const key = `${before} ${JSON.stringify(wanted)}`;
    const number = this.#made.get(key) ?? this.#add(wanted, before);
    this.#made.set(key, number);
    return number;
  }

  save() {
    if (!this.#made.size) return;
    this.#file.write(
      path,
      `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${writeXml(this.#root)}`
    );
  }

  #list = (name: string) => elementsOf(childNamed(this.#root, name));

  #describe(format: Element): IStyleData {
    const part = (list: string, name: string) => this.#list(list)[Number(attribute(format, name) ?? 0)];
    const font = part('fonts', 'fontId');
    const pattern = childNamed(part('fills', 'fillId'), 'patternFill');
    const alignment = childNamed(format, 'alignment');
    const background =
      attribute(pattern, 'patternType') === 'solid' && this.#color(childNamed(pattern, 'fgColor'));
    const borders = this.#describeBorders(part('borders', 'borderId'));
    const numberFormat = this.#numberFormat(Number(attribute(format, 'numFmtId') ?? 0));
    const across = horizontal.indexOf(attribute(alignment, 'horizontal') ?? '');
    const down = vertical.indexOf(attribute(alignment, 'vertical') ?? 'bottom');
    return {
      ...(font && this.#describeFont(font)),
      ...(background && { bg: background }),
      ...(borders && { bd: borders }),
      ...(numberFormat && { n: { pattern: numberFormat } }),
      ...(across > 0 && { ht: across }),
      ...(down > 0 && { vt: down }),
      ...(attribute(alignment, 'wrapText') === '1' && { tb: wrapped })
    };
  }

  #describeFont(font: Element): IStyleData {
    const color = this.#color(childNamed(font, 'color'));
    return {
      ff: withFallback(valueOf(font, 'name') ?? 'Calibri'),
      fs: Number(valueOf(font, 'sz') ?? 11),
      bl: isOn(font, 'b') ? 1 : 0,
      it: isOn(font, 'i') ? 1 : 0,
      ...(isOn(font, 'u') && { ul: { s: 1 } }),
      ...(isOn(font, 'strike') && { st: { s: 1 } }),
      ...(color && { cl: color })
    };
  }

  #describeBorders(border: Element | undefined): IBorderData | undefined {
    const borders: IBorderData = {};
    for (const [side, name] of Object.entries(sides)) {
      const line = childNamed(border, name);
      const style = borderStyles.indexOf(attribute(line, 'style') ?? 'none');
      if (style < 1) continue;
      borders[side as keyof typeof sides] = { s: style, cl: this.#color(childNamed(line, 'color')) ?? black };
    }
    return Object.keys(borders).length ? borders : undefined;
  }

  #numberFormat(number: number) {
    const own = this.#list('numFmts').find((format) => attribute(format, 'numFmtId') === String(number));
    return attribute(own, 'formatCode') ?? builtInFormats[number];
  }

  #color(element: Element | undefined): { rgb: string } | undefined {
    const theme = attribute(element, 'theme');
    const color = attribute(element, 'rgb')?.slice(-6) ?? (theme && this.#themeColors[Number(theme)]);
    if (!color) return;
    const tint = Number(attribute(element, 'tint') ?? 0);
    const parts = [0, 2, 4].map((at) => {
      const part = parseInt(color.slice(at, at + 2), 16);
      return Math.round(tint < 0 ? part * (1 + tint) : part + (255 - part) * tint);
    });
    return { rgb: `#${parts.map((part) => part.toString(16).padStart(2, '0')).join('')}` };
  }

  #add(style: IStyleData, before: number): number {
    const was = this.#read[before] ?? {};
    const format = copyOf(this.#list('cellXfs')[before] ?? parseXml('<xf xfId="0"/>').documentElement!);
    const changes = (keys: (keyof IStyleData)[]) =>
      keys.some((key) => JSON.stringify(style[key] ?? null) !== JSON.stringify(was[key] ?? null));
    const use = (name: string, kind: string, number: number) => {
      format.setAttribute(name, String(number));
      format.setAttribute(`apply${kind}`, '1');
    };
    if (changes(['ff', 'fs', 'bl', 'it', 'ul', 'st', 'cl']))
      use('fontId', 'Font', this.#append('fonts', fontXml(style)));
    if (changes(['bg']))
      use('fillId', 'Fill', style.bg?.rgb ? this.#append('fills', fillXml(style.bg.rgb)) : 0);
    if (changes(['bd'])) use('borderId', 'Border', this.#append('borders', borderXml(style.bd ?? {})));
    if (changes(['n'])) use('numFmtId', 'NumberFormat', this.#numberFormatId(style.n?.pattern));
    if (changes(['ht', 'vt', 'tb'])) this.#align(format, style);
    return this.#append('cellXfs', writeXml(format));
  }

  #align(format: Element, { ht, vt, tb }: IStyleData) {
    let alignment = childNamed(format, 'alignment');
    if (!alignment) {
      alignment = format.ownerDocument!.createElementNS(format.namespaceURI, 'alignment');
      format.insertBefore(alignment, format.firstChild);
    }
    const set = (name: string, value: string | undefined) =>
      value ? alignment.setAttribute(name, value) : alignment.removeAttribute(name);
    set('horizontal', horizontal[ht ?? 0]);
    set('vertical', vertical[vt ?? 0]);
    set('wrapText', tb === wrapped ? '1' : undefined);
    format.setAttribute('applyAlignment', '1');
  }

  #numberFormatId(pattern: string | undefined): number {
    if (!pattern || pattern === 'General') return 0;
    const builtIn = Object.entries(builtInFormats).find(([, format]) => format === pattern)?.[0];
    if (builtIn) return Number(builtIn);
    const own = this.#list('numFmts').find((format) => attribute(format, 'formatCode') === pattern);
    if (own) return Number(attribute(own, 'numFmtId'));
    const number =
      Math.max(163, ...this.#list('numFmts').map((format) => Number(attribute(format, 'numFmtId')))) + 1;
    const format = parseXml('<numFmt/>').documentElement!;
    format.setAttribute('numFmtId', String(number));
    format.setAttribute('formatCode', pattern);
    this.#append('numFmts', writeXml(format));
    return number;
  }

  /** Adds an item to a list of the file, and answers its number there. */
  #append(name: string, xml: string): number {
    const document = this.#root.ownerDocument!;
    let list = childNamed(this.#root, name);
    if (!list) {
      // Only number formats may be missing; they stand first.
      list = document.createElementNS(this.#root.namespaceURI, name);
      this.#root.insertBefore(list, this.#root.firstChild);
    }
    const number = elementsOf(list).length;
    const item = parseXml(xml.replace(/^<(\w+)(?![^>]*xmlns=)/, `<$1 xmlns="${this.#root.namespaceURI}"`));
    list.appendChild(document.importNode(item.documentElement!, true));
    list.setAttribute('count', String(number + 1));
    return number;
  }
}

const black = { rgb: '#000000' };

function readThemeColors(theme: string) {
  if (!theme) return [];
  const scheme = childNamed(childNamed(parseXml(theme).documentElement, 'themeElements'), 'clrScheme');
  const colors = elementsOf(scheme).map((color) => {
    const [value] = elementsOf(color);
    return attribute(value, 'lastClr') ?? attribute(value, 'val') ?? '000000';
  });
  // Files count light before dark, themes list them the other way round.
  const [dark1 = '', light1 = '', dark2 = '', light2 = '', ...accents] = colors;
  return [light1, dark1, light2, dark2, ...accents];
}

function colorXml(name: string, color: Nullable<string>) {
  const parts = /^rgba?\((\d+),\s*(\d+),\s*(\d+)/.exec(color ?? '')?.slice(1);
  const hex =
    parts?.map((part) => Number(part).toString(16).padStart(2, '0')).join('') ?? color?.replace('#', '');
  return `<${name} rgb="FF${(hex ?? '000000').slice(0, 6).toUpperCase()}"/>`;
}

function fontXml({ ff, fs, bl, it, ul, st, cl }: IStyleData) {
  const name = ownFont(ff ?? 'Calibri').replace(/[<>&]/g, '');
  const flags = `${bl ? '<b/>' : ''}${it ? '<i/>' : ''}${st?.s ? '<strike/>' : ''}`;
  const color = cl?.rgb ? colorXml('color', cl.rgb) : '';
  return `<font>${flags}${ul?.s ? '<u/>' : ''}<sz val="${fs ?? 11}"/>${color}<name val="${name}"/></font>`;
}

const fillXml = (color: string) =>
  `<fill><patternFill patternType="solid">${colorXml('fgColor', color)}<bgColor indexed="64"/></patternFill></fill>`;

function borderXml(borders: IBorderData) {
  const line = (name: string, border: Nullable<IBorderStyleData>) =>
    border?.s
      ? `<${name} style="${borderStyles[border.s]}">${colorXml('color', border.cl?.rgb)}</${name}>`
      : `<${name}/>`;
  const lines = (Object.keys(sides) as (keyof typeof sides)[]).map((side) =>
    line(sides[side], borders[side])
  );
  return `<border>${lines.join('')}<diagonal/></border>`;
}

const emptyStyles =
  '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="1"><xf xfId="0"/></cellXfs></styleSheet>';
