import pdfMake from 'pdfmake/build/pdfmake.js';
import type { Content, CustomTableLayout, TVirtualFileSystem } from 'pdfmake/interfaces';

/** Plain data, since it travels to a worker. Tables of the layout "lines" are ruled like those of the page. */
export type PdfDrawing = { content: Content[] };
export type PdfOrder = { drawing: PdfDrawing; regular: Uint8Array; bold: Uint8Array };

const ink = '#0f252a';
const lines: CustomTableLayout = {
  vLineWidth: () => 0,
  hLineWidth: (line) => (line === 1 ? 1 : 0.5),
  hLineColor: (line) => (line === 1 ? ink : '#cfdadc'),
  paddingLeft: (column) => (column === 0 ? 0 : 6),
  paddingRight: () => 0
};

/** Draws a document on lying A4 pages, with fonts that have all letters of our languages. */
export async function drawPdf({ drawing, regular, bold }: PdfOrder) {
  const files = { 'regular.ttf': { data: regular }, 'bold.ttf': { data: bold } };
  // The library takes bytes too, but its types know of base64 only.
  pdfMake.addVirtualFileSystem(files as object as TVirtualFileSystem);
  pdfMake.setFonts({ Nunito: { normal: 'regular.ttf', bold: 'bold.ttf' } });
  pdfMake.setTableLayouts({ lines });

  const pdf = pdfMake.createPdf({
    pageSize: 'A4',
    pageOrientation: 'landscape',
    pageMargins: [36, 36, 36, 40],
    defaultStyle: { font: 'Nunito', fontSize: 8, color: ink },
    styles: {
      company: { fontSize: 10, bold: true },
      title: { fontSize: 15, bold: true, margin: [0, 18, 0, 2] },
      note: { fontSize: 10, margin: [0, 6, 0, 0] }
    },
    content: drawing.content,
    footer: (page, pages) => ({ text: `${page} / ${pages}`, alignment: 'right', margin: [36, 10, 36, 0] })
  });
  return pdf.getBuffer();
}
