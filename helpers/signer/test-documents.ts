import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { degrees, PDFDocument } from '@cantoo/pdf-lib';
import type { SignFileRequest } from '#contract/signer.ts';

/** A document of two pages for tests. */
export async function writeDocument(folder: string, { useObjectStreams = false, turn = 0 } = {}) {
  const document = await PDFDocument.create();
  for (const text of ['Ugovor o zakupu', 'Potpisi']) {
    const page = document.addPage([595, 842]);
    page.drawText(text, { x: 50, y: 700 });
    page.setRotation(degrees(turn));
  }
  const path = join(folder, `${randomUUID()}.pdf`);
  writeFileSync(path, await document.save({ useObjectStreams }));
  return path;
}

export const requestToSign = (input: string, thumbprint: string): SignFileRequest => ({
  addSuffix: true,
  thumbprint,
  input,
  company: 'Ćilim i sinovi d.o.o.',
  pib: '123456789',
  owner: 'Đorđe Čurčić',
  address: 'Kneza Miloša 5, Čačak',
  reason: 'Overa',
  x: 100,
  y: 50,
  width: 200,
  height: 60,
  page: 2,
  longTerm: false
});
