import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import {
  decodePDFRawStream,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFRawStream,
  PDFString,
  StandardFonts,
  type PDFObject
} from '@cantoo/pdf-lib';
import { PdfEngine, PdfiumNative } from '@embedpdf/engines/pdfium';
import { init } from '@embedpdf/pdfium';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { readDocument } from '#documents/reading/read-document.ts';
import { attachedFiles } from '#documents/pdf/redaction.ts';
import { redact } from './redact.ts';

const program = await readFile(createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm'));
const engine = new PdfEngine(new PdfiumNative(await init({ wasmBinary: new Uint8Array(program).buffer })), {
  imageConverter: () => Promise.reject(new Error('No picture is wanted'))
});

/** As much of a browser's canvas as redaction needs. */
class Canvas {
  #dots = new Uint8ClampedArray();
  #scale = 1;
  readonly canvas = this;
  readonly width: number;
  readonly height: number;

  constructor(width: number, height: number) {
    [this.width, this.height] = [width, height];
  }
  getContext = () => this;
  scale = (by: number) => (this.#scale = by);
  putImageData = ({ data }: { data: Uint8ClampedArray<ArrayBuffer> }) => (this.#dots = data);
  fillRect(...rectangle: [left: number, top: number, width: number, height: number]) {
    const [left, top, width, height] = rectangle.map((side) => Math.round(side * this.#scale)) as [
      number,
      number,
      number,
      number
    ];
    for (let y = top; y < top + height; y++)
      this.#dots.fill(0, (y * this.width + left) * 4, (y * this.width + left + width) * 4);
  }
  async convertToBlob() {
    const raw = { width: this.width, height: this.height, channels: 4 } as const;
    return new Blob([new Uint8Array(await sharp(this.#dots, { raw }).removeAlpha().jpeg().toBuffer())]);
  }
}
vi.stubGlobal('OffscreenCanvas', Canvas);
vi.stubGlobal(
  'ImageData',
  class {
    readonly data: Uint8ClampedArray;
    constructor(data: Uint8ClampedArray) {
      this.data = data;
    }
  }
);

const named = (name: string) => PDFName.of(name);
const line = (text: string, y: number) => `BT /F 12 Tf 20 ${y} Td (${text}) Tj ET\n`;

type Drawn = { content: string; drawings?: Record<string, PDFObject>; pages?: number };
type Draw = (document: PDFDocument, form: (content: string, entries?: object) => PDFObject) => Drawn;

/** Pages of 300 by 200 points. The mark lies on the first word of the line at 150, as if it had been selected. */
async function marked(draw: Draw) {
  const document = await PDFDocument.create();
  const { context } = document;
  const font = await document.embedFont(StandardFonts.Helvetica);
  const {
    content,
    drawings = {},
    pages = 1
  } = draw(document, (inner, entries) =>
    context.register(
      context.flateStream(inner, {
        Type: 'XObject',
        Subtype: 'Form',
        BBox: [0, 0, 300, 200],
        Resources: { Font: { F: font.ref } },
        ...entries
      })
    )
  );
  for (let page = 0; page < pages; page++) {
    const { node } = document.addPage([300, 200]);
    node.set(named('Resources'), context.obj({ Font: { F: font.ref }, XObject: drawings }));
    node.set(named('Contents'), context.register(context.flateStream(content)));
  }
  const [left, bottom, right, top] = [20, 147, 56, 161];
  document.getPage(0).node.addAnnot(
    context.register(
      context.obj({
        Type: 'Annot',
        Subtype: 'Redact',
        Rect: [left, bottom, right, top],
        QuadPoints: [left, top, right, top, left, bottom, right, bottom],
        IC: [0, 0, 0]
      })
    )
  );
  return document.save({ useObjectStreams: false });
}

async function textOf(pdf: Uint8Array) {
  const read = await readDocument({ file: pdf, name: 'a.pdf' });
  return read.isRead ? read.text.trim().split(/\s+/).join(' ') : read.reason;
}

/** All that a file holds besides the pages, whose letters are numbers of their fonts. */
async function contentsOf(pdf: Uint8Array) {
  const { context } = await PDFDocument.load(pdf, { updateMetadata: false, preserveXFA: true });
  const objects = context.enumerateIndirectObjects().map(([, object]) => object);
  const streams = objects.filter((object) => object instanceof PDFRawStream);
  const decode = (object: string) =>
    object.replace(/<(feff[\da-f]*)>/gi, (_, text: string) => PDFHexString.of(text).decodeText());
  return [
    ...objects.map((object) => decode(String(object))),
    ...streams.map((stream) => new TextDecoder().decode(decodePDFRawStream(stream).decode()))
  ].join('\n');
}

const lines = line('Secret Ana', 150) + line('Public', 120);

test.each<[string, Draw, string]>([
  [
    'a drawing that its own matrix moves',
    (_document, form) => ({
      content: '/A Do',
      drawings: { A: form(line('Secret Ana', 50) + line('Public', 20), { Matrix: [1, 0, 0, 1, 0, 100] }) }
    }),
    'Ana Public'
  ],
  [
    'one inside another',
    (_document, form) => {
      const inner = form(line('Secret Ana', 60), { Matrix: [1, 0, 0, 1, 0, 40] });
      const outer = { Matrix: [1, 0, 0, 1, 0, 50], Resources: { XObject: { B: inner } } };
      return { content: `${line('Public', 20)}/A Do`, drawings: { A: form('/B Do', outer) } };
    },
    'Ana Public'
  ],
  [
    'one that also stands on another page',
    (_document, form) => ({ content: '/A Do', drawings: { A: form(lines) }, pages: 2 }),
    'Ana Public Secret Ana Public'
  ],
  [
    'lines as close as in small print',
    () => ({ content: line('Ogledalo', 161) + line('Secret Ana', 150) + line('Bilten', 139) }),
    'Ogledalo Ana Bilten'
  ],
  [
    'a page with a hidden picture',
    ({ context, catalog }) => {
      const layer = context.register(context.obj({ Type: 'OCG', Name: PDFString.of('Stamp') }));
      catalog.set(named('OCProperties'), context.obj({ OCGs: [layer], D: { OFF: [layer] } }));
      const picture = {
        Subtype: 'Image',
        Width: 1,
        Height: 1,
        ColorSpace: 'DeviceGray',
        BitsPerComponent: 8
      };
      const stamp = context.register(context.flateStream(new Uint8Array(1), { ...picture, OC: layer }));
      return { content: `${lines}q 300 0 0 200 0 0 cm /A Do Q`, drawings: { A: stamp } };
    },
    'Ana Public'
  ]
])('of %s only what is marked goes', async (_kind, draw, left) => {
  expect(await textOf(await redact(await marked(draw), engine))).toBe(left);
});

test('a file stays as it is where other things would go as well, or text in a mask would stay', async () => {
  const pdf = await marked(({ context }) => {
    const entries = { Subtype: 'Image', ColorSpace: 'DeviceGray', BitsPerComponent: 8 };
    // Of a coarse picture in a fine shape the engine keeps only the coarse one.
    const shape = Uint8Array.from({ length: 64 * 64 }, (_, at) => (at % 64 < 32 ? 255 : 0));
    const mask = context.register(context.flateStream(shape, { ...entries, Width: 64, Height: 64 }));
    const picture = { ...entries, Width: 1, Height: 1, SMask: mask };
    const drawings = { A: context.register(context.flateStream(new Uint8Array(1), picture)) };
    return { content: `q 300 0 0 200 0 0 cm /A Do Q ${lines}`, drawings };
  });
  await expect(redact(pdf, engine)).rejects.toMatchObject({ pages: [0] });

  const masked = await PDFDocument.load(
    await marked((_document, form) => ({ content: lines, drawings: { A: form(lines) } }))
  );
  const resources = masked.getPage(0).node.Resources()!;
  const mask = resources.lookup(named('XObject'), PDFDict).get(named('A'))!;
  resources.set(named('ExtGState'), masked.context.obj({ G: { SMask: { S: 'Luminosity', G: mask } } }));
  await expect(redact(await masked.save(), engine)).rejects.toMatchObject({ pages: [0] });
});

test('a picture that also stands on another page stays whole there', async () => {
  const pixels = Uint8Array.from({ length: 300 * 200 }, (_, at) => at % 251);
  const entries = {
    Subtype: 'Image',
    ColorSpace: 'DeviceGray',
    BitsPerComponent: 8,
    Width: 300,
    Height: 200
  };
  const pdf = await marked(({ context }) => ({
    content: 'q 300 0 0 200 0 0 cm /A Do Q q 30 0 0 20 200 20 cm /B Do Q',
    drawings: {
      A: context.register(context.flateStream(pixels, entries)),
      B: context.register(context.flateStream(pixels.toReversed(), entries))
    },
    pages: 2
  }));
  const redacted = await PDFDocument.load(await redact(pdf, engine));
  const [first, second] = redacted
    .getPages()
    .map(({ node }) => node.Resources()!.lookup(named('XObject'), PDFDict));
  expect(decodePDFRawStream(second!.lookup(named('A')) as PDFRawStream).decode()).toEqual(pixels);
  // The file holds a letterhead once, however many pages are marked.
  expect(first!.values()).toContain(second!.get(named('B')));
});

const pictureIn = (document: PDFDocument, name: string) =>
  document.getPage(0).node.Resources()!.lookup(named('XObject'), PDFDict).lookup(named(name)) as PDFRawStream;

test('of a letter that is marked in part nothing is left on the picture of its page', async () => {
  const pdf = await marked(() => ({ content: `BT /F 40 Tf 45 148 Td (W) Tj ET ${line('Public', 120)}` }));
  const redacted = await redact(pdf, engine, [0]);
  expect(await textOf(redacted)).toBe('Public');
  const { contents } = pictureIn(await PDFDocument.load(redacted), 'Picture');
  const { width } = await sharp(contents).metadata();
  const [left, top, right, bottom] = [60, 25, 78, 48].map((edge) => Math.round((edge * width) / 300));
  const letter = { left: left!, top: top!, width: right! - left!, height: bottom! - top! };
  const { channels } = await sharp(await sharp(contents).extract(letter).toBuffer()).stats();
  expect(channels[0]!.max).toBeLessThan(40);
});

test('a photo from which something is removed stays one, and is not much larger', async () => {
  const noise = { type: 'gaussian', mean: 128, sigma: 9 } as const;
  const size = { width: 300, height: 200 };
  const photo = await sharp({ create: { ...size, channels: 3, background: 'white', noise } })
    .jpeg()
    .toBuffer();
  const document = await PDFDocument.load(await marked(() => ({ content: lines })));
  document.getPage(0).drawImage(await document.embedJpg(photo), { x: 0, y: 0, ...size });
  const redacted = await redact(await document.save(), engine);
  const { context } = await PDFDocument.load(redacted);
  const [picture] = context
    .enumerateIndirectObjects()
    .flatMap(([, object]) =>
      object instanceof PDFRawStream && object.dict.has(named('Width')) ? [object] : []
    );
  const removed = await sharp(picture!.contents)
    .extract({ left: 25, top: 45, width: 20, height: 3 })
    .toBuffer();
  expect((await sharp(removed).stats()).channels[0]!.min).toBeGreaterThan(240);
  expect(picture!.contents.length).toBeLessThan(photo.length * 1.5);
});

test('a removed word is nowhere else in the file, but for what is attached', async () => {
  const content = `/Span <</ActualText (The (Secret) one)>> BDC ${lines} EMC /Artifact <</Contents(Secret)>> BDC EMC`;
  const document = await PDFDocument.load(await marked(() => ({ content })));
  const { context, catalog } = document;
  const text = (words: string) => PDFString.of(words);
  const stream = (words: string) => context.register(context.flateStream(words));
  const page = document.addPage([300, 200]);
  const list = (annotation: object) => page.node.addAnnot(context.register(context.obj(annotation as never)));
  const [width, height] = [50, 20];

  const form = document.getForm();
  const hidden = form.createTextField('hidden');
  hidden.addToPage(page, { width, height });
  hidden.setText('Secret in a hidden field');
  hidden.acroField.getWidgets()[0]!.setFlags(2);
  const choice = form.createDropdown('Choice of Secret');
  choice.addToPage(page, { width, height });
  choice.setOptions(['Ana', 'Secret choice']);
  choice.acroField.dict.set(named('TU'), text('Help about Secret'));

  document.addJavaScript('start', 'app.alert("Secret")');
  catalog.set(named('OpenAction'), context.obj({ S: 'JavaScript', JS: stream('say("\\u0053ecret")') }));
  catalog.set(named('PieceInfo'), context.obj({ Program: { Private: stream('Secret draft') } }));
  list({
    Subtype: 'Text',
    Rect: [0, 0, 9, 9],
    Contents: text('Ask Secret'),
    RC: text('<p>Ask Secret</p>')
  });
  list({ Subtype: 'Link', Rect: [0, 0, 9, 9], A: { S: 'URI', URI: text('mailto:secret@example.com') } });
  list({ Subtype: 'Link', Rect: [0, 0, 9, 9], Dest: text('to Secret') });
  const places = { Names: [text('to Secret'), [page.ref, 'Fit']] };
  catalog.set(named('Names'), context.obj({ Dests: places }));
  const spoken = { S: 'Figure', K: 0, Pg: page.ref, Alt: text('Photo of Secret') };
  catalog.set(named('StructTreeRoot'), context.obj({ K: context.register(context.obj(spoken)) }));
  stream('Secret that nothing leads to');
  await document.attach(new TextEncoder().encode('<name>Secret</name>'), 'invoice.xml');
  const redacted = await redact(await document.save(), engine);
  const contents = await contentsOf(redacted);
  expect(contents.match(/.*secret.*/gi)).toEqual(['<name>Secret</name>']);
  expect(contents).toMatch(/Ask █[^]*Photo of █|Photo of █[^]*Ask █/);
  expect(await attachedFiles(redacted)).toEqual(['invoice.xml']);
});
