import type { DisposalRecord, RegistryBook } from '#pdf-templates/registry-record.ts';
import { localDay } from './format.ts';
import { pdfBuilder } from './pdf-builder.ts';
import { saveToComputer } from './save-to-computer.ts';

export async function exportZapisnikPdf(record: DisposalRecord) {
  await save(`Zapisnik o izlučivanju ${record.zapisnik.broj}.pdf`, await pdfBuilder.generateDisposal(record));
}

export async function exportDelovodnikPdf(book: Omit<RegistryBook, 'day'>) {
  const pdf = await pdfBuilder.generateRegistryBook({ ...book, day: localDay() });
  await save(`Delovodnik ${book.year}.pdf`, pdf);
}

const save = (fileName: string, pdf: Uint8Array<ArrayBuffer>) =>
  saveToComputer(new Blob([pdf], { type: 'application/pdf' }), fileName);
