import type { Element } from '@xmldom/xmldom';
import { elementsOf, remove } from '../xml-tree.ts';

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

/** Takes over the properties that the user changed; the others stay, also those that the editor doesn't know. */
export function changeProperties(
  own: Element,
  before: Element | undefined,
  after: Element | undefined,
  keyOf: (element: Element) => string
) {
  const names = new Set([...elementsOf(before), ...elementsOf(after)].map(({ localName }) => localName!));
  for (const name of names) {
    const [was, now] = [before, after].map((parent) =>
      elementsOf(parent).filter((one) => one.localName === name)
    );
    if (was!.map(keyOf).join() === now!.map(keyOf).join()) continue;
    for (const old of elementsOf(own).filter((one) => one.localName === name)) remove(old);
    for (const one of now!) own.appendChild(own.ownerDocument!.importNode(one, true));
  }
  sortProperties(own);
}
