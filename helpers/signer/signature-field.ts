import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFInvalidObject,
  PDFName,
  PDFString,
  PDFRef,
  type PDFObject,
  type PDFPage
} from '@cantoo/pdf-lib';
import { newestListStart } from '#documents/signatures/readers-view.ts';
import { drawSeal, type SealContent } from './seal.ts';
import { placeOnPage, type SignatureBox } from './signature-box.ts';
import { inStage, SigningFailure } from './signing-failure.ts';

type SignatureField = {
  kind: 'signature' | 'timestamp';
  reason?: string;
  signerName?: string;
  /** Without it the signature is invisible. */
  seal?: SealContent & { box: SignatureBox; page: number };
};

/** Bytes kept free for the signed message with its chain and time-stamp. */
const reserved = 32_000;
const emptyContents = PDFHexString.of('0'.repeat(reserved * 2));
// As wide as the largest position that can replace it.
const unknownPosition = 9_999_999_999;

/**
 * Adds a signature to the end of the file and leaves every earlier byte as it is, so that earlier signatures
 * stay valid. `sign` gets all bytes of the new file except the place of its own answer.
 */
export async function appendSignature(
  pdf: Uint8Array,
  field: SignatureField,
  sign: (content: Uint8Array) => Promise<Uint8Array>
): Promise<Uint8Array> {
  const { document, listsObjectsInTable } = await inStage('input', 'SIGN_FAILED', () => openToAppend(pdf));
  const snapshot = document.takeSnapshot();
  // Else the library searches the whole document at every change to learn what the change belongs to.
  document.context.snapshot = undefined;
  const dictionary = signatureDictionary(document, field);
  // Written as plain text: the library would pack a time-stamp's dictionary into a compressed stream.
  const value = document.context.register(PDFInvalidObject.of(Buffer.from(dictionary, 'latin1')));
  for (const changed of await addField(document, value, field)) snapshot.markRefForSave(changed);

  // An update must list its objects in the same form as the file it continues: as a table or as a stream.
  const update = await document.saveIncremental(snapshot, { useObjectStreams: !listsObjectsInTable });
  // Some readers call a document signed only in part that goes on behind its last mark without a new line.
  const signed = Buffer.concat([pdf, update, Buffer.from('\n')]);
  const start = signed.indexOf(dictionary, pdf.length, 'latin1');
  const contentsStart = start + dictionary.indexOf(emptyContents.toString());
  const contentsEnd = contentsStart + reserved * 2 + 2;
  writeByteRange(signed, start, [0, contentsStart, contentsEnd, signed.length - contentsEnd]);

  const message = await sign(
    Buffer.concat([signed.subarray(0, contentsStart), signed.subarray(contentsEnd)])
  );
  if (message.length > reserved) {
    throw new SigningFailure(
      'SIGN_FAILED',
      'signature',
      'The signature is longer than the place kept for it'
    );
  }
  signed.write(Buffer.from(message).toString('hex'), contentsStart + 1, 'latin1');
  return signed;
}

/**
 * Readers repair a damaged file when they open it, and then doubt its signatures. So only a file is taken that
 * begins where it should and whose list of objects stands where its end says.
 */
async function openToAppend(pdf: Uint8Array) {
  const bytes = Buffer.from(pdf.buffer, pdf.byteOffset, pdf.length);
  if (bytes.toString('latin1', 0, 5) !== '%PDF-') throw new Error('The file does not begin like a PDF');
  const listStart = newestListStart(bytes);
  const list = bytes.toString('latin1', listStart, listStart + 30).trimStart();
  const listsObjectsInTable = list.startsWith('xref');
  if (!listsObjectsInTable && !/^\d+\s+\d+\s+obj/.test(list)) throw new Error('The PDF is damaged');

  const document = await PDFDocument.load(pdf, {
    forIncrementalUpdate: true,
    updateMetadata: false,
    ignoreEncryption: true
  });
  if (document.isEncrypted) throw new Error('The PDF is protected against changes');
  return { document, listsObjectsInTable };
}

function signatureDictionary({ context }: PDFDocument, { kind, reason, signerName }: SignatureField) {
  const shared = {
    Filter: 'Adobe.PPKLite',
    ByteRange: [0, unknownPosition, unknownPosition, unknownPosition],
    Contents: emptyContents
  };
  const dictionary =
    kind === 'timestamp'
      ? context.obj({ Type: 'DocTimeStamp', SubFilter: 'ETSI.RFC3161', ...shared })
      : context.obj({
          Type: 'Sig',
          SubFilter: 'ETSI.CAdES.detached',
          M: PDFString.fromDate(new Date()),
          Name: PDFHexString.fromText(signerName ?? ''),
          Reason: PDFHexString.fromText(reason ?? ''),
          ...shared
        });
  return dictionary.toString();
}

function writeByteRange(signed: Buffer, dictionaryStart: number, range: number[]) {
  const start = signed.indexOf('/ByteRange', dictionaryStart);
  const end = signed.indexOf(']', start) + 1;
  signed.write(`/ByteRange [${range.join(' ')}]`.padEnd(end - start), start, 'latin1');
}

/** Puts the field into the document's form and on its page; answers which existing objects that changes. */
async function addField(document: PDFDocument, value: PDFRef, { seal }: SignatureField): Promise<PDFRef[]> {
  const { context, catalog } = document;
  const page = await inStage('appearance', 'SIGN_APPEARANCE_FAILED', () =>
    document.getPage((seal?.page ?? 1) - 1)
  );
  const form =
    catalog.lookupMaybe(PDFName.of('AcroForm'), PDFDict) ?? add(catalog, 'AcroForm', context.obj({}));
  const fields = form.lookupMaybe(PDFName.of('Fields'), PDFArray) ?? add(form, 'Fields', context.obj([]));
  // Not by the page's own method, which also rewrites the page's content in a way that looks like a change.
  const annotations = page.node.Annots() ?? add(page.node, 'Annots', context.obj([]));

  const widget = context.register(
    context.obj({
      Type: 'Annot',
      Subtype: 'Widget',
      FT: 'Sig',
      T: PDFString.of(freeName(fields)),
      V: value,
      P: page.ref,
      // Printed, and locked against moving.
      F: 4 + 128,
      Rect: [0, 0, 0, 0],
      ...(seal &&
        (await inStage('appearance', 'SIGN_APPEARANCE_FAILED', () => placeSeal(document, page, seal))))
    })
  );
  fields.push(widget);
  annotations.push(widget);
  // The document holds signatures and may only be added to.
  form.set(PDFName.of('SigFlags'), context.obj(1 + 2));

  const holders = [
    context.trailerInfo.Root,
    catalog.get(PDFName.of('AcroForm')),
    form.get(PDFName.of('Fields')),
    page.ref,
    page.node.get(PDFName.of('Annots'))
  ];
  return holders.filter((holder) => holder instanceof PDFRef);
}

async function placeSeal(
  document: PDFDocument,
  page: PDFPage,
  { box, ...content }: NonNullable<SignatureField['seal']>
) {
  const { rectangle, turn } = placeOnPage(page, box);
  const drawn = await drawSeal(content, box.width, box.height);
  const appearance = await document.embedPage(drawn, undefined, turn);
  return { Rect: rectangle, AP: { N: appearance.ref } };
}

function add<Value extends PDFObject>(parent: PDFDict, name: string, value: Value): Value {
  parent.set(PDFName.of(name), value);
  return value;
}

function freeName(fields: PDFArray) {
  const taken = fields.asArray().map((_, index) => {
    const name = fields.lookupMaybe(index, PDFDict)?.lookup(PDFName.of('T'));
    return name instanceof PDFString || name instanceof PDFHexString ? name.decodeText() : '';
  });
  let number = 1;
  while (taken.includes(`Signature${number}`)) number++;
  return `Signature${number}`;
}
