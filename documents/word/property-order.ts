import type { Element } from '@xmldom/xmldom';
import { childNamed, copyOf, elementsOf, insertAfter, remove } from '../xml-tree.ts';

/** Word refuses documents whose properties stand in another order than the format's. */
const orders: Record<string, string> = {
  pPr: `pStyle keepNext keepLines pageBreakBefore framePr widowControl numPr suppressLineNumbers pBdr shd tabs
    suppressAutoHyphens kinsoku wordWrap overflowPunct topLinePunct autoSpaceDE autoSpaceDN bidi adjustRightInd
    snapToGrid spacing ind contextualSpacing mirrorIndents suppressOverlap jc textDirection textAlignment
    textboxTightWrap outlineLvl divId cnfStyle rPr sectPr pPrChange`,
  rPr: `ins del moveFrom moveTo rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint
    noProof snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u effect bdr shd fitText
    vertAlign rtl cs em lang eastAsianLayout specVanish oMath glow shadow reflection textOutline textFill scene3d
    props3d ligatures numForm numSpacing stylisticSets cntxtAlts rPrChange`,
  tblPr: `tblStyle tblpPr tblOverlap bidiVisual tblStyleRowBandSize tblStyleColBandSize tblW jc tblCellSpacing tblInd
    tblBorders shd tblLayout tblCellMar tblLook tblCaption tblDescription tblPrChange`,
  tcPr: `cnfStyle tcW gridSpan hMerge vMerge tcBorders shd noWrap tcMar textDirection tcFitText vAlign hideMark headers
    cellIns cellDel cellMerge tcPrChange`,
  sectPr: `headerReference footerReference footnotePr endnotePr type pgSz pgMar paperSrc pgBorders lnNumType pgNumType
    cols formProt vAlign noEndnote titlePg textDirection bidi rtlGutter docGrid printerSettings sectPrChange`
};
const places = new Map(
  Object.entries(orders).map(([name, order]) => [
    name,
    new Map(order.split(/\s+/).map((property, place) => [property, place]))
  ])
);

export function sortProperties(properties: Element) {
  const order = places.get(properties.localName ?? '');
  if (!order) return;
  const placeOf = (element: Element) => order.get(element.localName ?? '') ?? order.size;
  for (const child of elementsOf(properties).sort((one, other) => placeOf(one) - placeOf(other))) {
    properties.appendChild(child);
  }
}

/** Which properties two formats of the editor don't have in common. */
export function changedProperties(
  before: Element | undefined,
  after: Element | undefined,
  keyOf: (element: Element) => string
) {
  if (before === after) return [];
  const named = (parent: Element | undefined, name: string) =>
    elementsOf(parent).flatMap((one) => (one.localName === name ? keyOf(one) : []));
  const names = new Set([...elementsOf(before), ...elementsOf(after)].map(({ localName }) => localName!));
  return [...names].filter((name) => named(before, name).join() !== named(after, name).join());
}

/** Takes over the properties that the user changed; the others stay, also those that the editor doesn't know. */
export function changeProperties(
  own: Element,
  before: Element | undefined,
  after: Element | undefined,
  keyOf: (element: Element) => string
) {
  const changed = changedProperties(before, after, keyOf);
  for (const name of changed) {
    const [old, now] = [own, after].map((parent) =>
      elementsOf(parent).filter(({ localName }) => localName === name)
    ) as [Element[], Element[]];
    for (const one of old) remove(one);
    for (const one of now) own.appendChild(own.ownerDocument!.importNode(one, true));
    // A paragraph's own number may stand in the place of its style's. Another style says itself what it gives.
    const isOfStyle = (old.length === 0 || name === 'numPr') && !changed.includes('pStyle');
    if (now.length === 0 && isOfStyle) switchOff(own, childNamed(before, name)!);
  }
  sortProperties(own);
}

/** A format with what the user has changed in it. */
export function changedFormat(
  own: Element | undefined,
  before: Element | undefined,
  after: Element | undefined,
  keyOf: (element: Element) => string
) {
  const format = own ? copyOf(own) : ((before ?? after)?.cloneNode(false) as Element | undefined);
  if (format) changeProperties(format, before, after, keyOf);
  return format;
}

/** Replaces the format of a run or paragraph. */
export function setFormat(around: Element, format: Element | undefined) {
  const present = childNamed(around, `${around.localName}Pr`);
  if (present) remove(present);
  if (format?.firstChild) insertAfter(around, around.ownerDocument!.importNode(format, true), undefined);
}

/** How a letter says that it lacks what its style gives it; the others say 0. */
const offs: Record<string, string> = { u: 'none', highlight: 'none', color: 'auto', vertAlign: 'baseline' };
const switches = /^(b|bCs|i|iCs|caps|smallCaps|strike|dstrike|vanish|outline|shadow|emboss|imprint)$/;

/**
 * What the user takes away may come from the style, which goes on saying it: the look of letters, the number of a heading
 * and the page that it begins.
 */
function switchOff(own: Element, property: Element) {
  const name = property.localName!;
  const isNumber = name === 'numPr';
  const isOfLetters = own.localName === 'rPr' && (name in offs || switches.test(name));
  if (!isNumber && name !== 'pageBreakBefore' && !isOfLetters) return;
  const { namespaceURI } = property;
  const off = own.ownerDocument!.createElementNS(namespaceURI, property.nodeName);
  const value = isNumber ? own.ownerDocument!.createElementNS(namespaceURI, 'w:numId') : off;
  value.setAttributeNS(namespaceURI, 'w:val', offs[name] ?? '0');
  if (isNumber) off.appendChild(value);
  own.appendChild(off);
}
