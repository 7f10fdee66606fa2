import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  type PDFObjectCopier,
  PDFRef,
  PDFString
} from '@cantoo/pdf-lib';
import { formOf, isDrawn, listFields, named, nameIn, take, textIn, type Annotation } from './pdf-objects.ts';

/** Copied fields are only drawings until the form lists them. */
export function adoptFields(
  document: PDFDocument,
  source: PDFDocument,
  widgets: Annotation[],
  copier: PDFObjectCopier
) {
  const { context } = document;
  const form = listFields(document, []);
  const listed = form.lookup(named('Fields'), PDFArray).asArray();
  const taken = new Set(listed.map((field) => textIn(context.lookup(field, PDFDict), 'T')));
  const alive = new Set(widgets.filter((widget) => !endSignature(widget)).map(({ reference }) => reference));
  const fields = new Set<PDFRef>();
  /** Whether anything of a field was copied. Its places on pages that stay behind go. */
  const keep = (reference: PDFRef): boolean => {
    const field = context.lookup(reference, PDFDict);
    const kids = field.lookupMaybe(named('Kids'), PDFArray)?.asArray() as PDFRef[] | undefined;
    const left = kids?.filter(keep) ?? [];
    if (kids) field.set(named('Kids'), context.obj(left));
    const isKept = left.length > 0 || alive.has(reference);
    if (isKept) fields.add(reference);
    return isKept;
  };
  const roots = [...new Set([...alive].map((widget) => rootOf(widget, context)))].filter(keep);
  listFields(document, roots);
  const names = new Set(roots.map((root) => textIn(context.lookup(root, PDFDict), 'T')));
  for (const root of roots) {
    const field = context.lookup(root, PDFDict);
    const name = textIn(field, 'T');
    if (!taken.has(name)) continue;
    // Fields of one name would hold one value.
    let count = 2;
    while (taken.has(`${name} ${count}`) || names.has(`${name} ${count}`)) count += 1;
    field.set(named('T'), PDFHexString.fromText(`${name} ${count}`));
  }

  const given = formOf(source.catalog);
  if (source === document || !given) return;
  const appearance = textIn(given, 'DA');
  for (const root of roots) {
    const field = context.lookup(root, PDFDict);
    if (appearance && !field.has(named('DA'))) field.set(named('DA'), PDFString.of(appearance));
  }
  takeFonts(
    given,
    form,
    [...fields].map((field) => context.lookup(field, PDFDict)),
    copier
  );
  // Some programs leave it to the reader to draw what was filled in.
  const isUndrawn = widgets.some(({ dictionary }) => {
    const parent = dictionary.lookupMaybe(named('Parent'), PDFDict);
    return !isDrawn(dictionary, textIn(dictionary, 'V') || (parent ? textIn(parent, 'V') : ''));
  });
  if (isUndrawn && given.has(named('NeedAppearances'))) take('NeedAppearances', given, form, copier);
  // Without it nothing is calculated.
  const order = given.lookupMaybe(named('CO'), PDFArray)?.asArray() ?? [];
  const copied = order.map((field) => copier.copy(field)).filter((field) => fields.has(field as PDFRef));
  if (!copied.length) return;
  const own = form.lookupMaybe(named('CO'), PDFArray)?.asArray() ?? [];
  form.set(named('CO'), context.obj([...own, ...copied]));
}

function rootOf(widget: PDFRef, context: PDFContext) {
  const path = new Set([widget]);
  for (const reference of path) {
    const parent = context.lookup(reference, PDFDict).get(named('Parent'));
    const holder = context.lookup(parent);
    // Some programs write a page there, or the list of all, which would be emptied like a field.
    const isField = holder instanceof PDFDict && !nameIn(holder, 'Type').startsWith('Page');
    if (parent instanceof PDFRef && isField) path.add(parent);
  }
  return [...path].at(-1)!;
}

/** A signature holds for its own file alone. Of one that is copied the picture is left. */
function endSignature({ dictionary }: Annotation) {
  const field = dictionary.has(named('FT')) ? dictionary : dictionary.lookupMaybe(named('Parent'), PDFDict);
  if (!field || nameIn(field, 'FT') !== 'Sig' || !field.has(named('V'))) return false;
  for (const key of ['FT', 'T', 'V', 'Parent']) dictionary.delete(named(key));
  dictionary.set(named('Subtype'), named('Stamp'));
  return true;
}

/** Fields name their fonts by what the form calls them, and another form may call another font so. */
function takeFonts(given: PDFDict, form: PDFDict, fields: PDFDict[], copier: PDFObjectCopier) {
  const fontsOf = (holder: PDFDict) =>
    holder.lookupMaybe(named('DR'), PDFDict)?.lookupMaybe(named('Font'), PDFDict);
  const [source, own] = [fontsOf(given), fontsOf(form)];
  if (!source) return;
  const fonts = own ?? form.context.obj({});
  for (const key of source.keys()) {
    const [font, present] = [source.lookup(key), fonts.lookup(key)];
    if (!(font instanceof PDFDict)) continue;
    const isOther = present instanceof PDFDict && nameIn(present, 'BaseFont') !== nameIn(font, 'BaseFont');
    const name = isOther ? `${key.decodeText()}-${fonts.keys().length}` : key.decodeText();
    if (!present || isOther) fonts.set(named(name), copier.copy(source.get(key)!));
    if (!isOther) continue;
    for (const field of fields) {
      const appearance = textIn(field, 'DA').replace(`${String(key)} `, `/${name} `);
      if (field.has(named('DA'))) field.set(named('DA'), PDFString.of(appearance));
    }
  }
  if (own) return;
  const resources = form.lookupMaybe(named('DR'), PDFDict) ?? form.context.obj({});
  resources.set(named('Font'), fonts);
  form.set(named('DR'), resources);
}
