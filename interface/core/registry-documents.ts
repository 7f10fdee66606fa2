import type { DisposalRecord, RegistryBook } from '#pdf-templates/registry-record.ts';
import { platformProvider } from '#platform/provider.ts';
import { localDay } from './format.ts';
import { pdfBuilder } from './pdf-builder.ts';

export async function exportZapisnikPdf(record: DisposalRecord) {
  await save(`Zapisnik o izlučivanju ${record.zapisnik.broj}.pdf`, await pdfBuilder.generateDisposal(record));
}

export async function exportDelovodnikPdf(book: Omit<RegistryBook, 'day'>) {
  const pdf = await pdfBuilder.generateRegistryBook({ ...book, day: localDay() });
  await save(`Delovodnik ${book.year}.pdf`, pdf);
}

async function save(fileName: string, buffer: Uint8Array<ArrayBuffer>) {
  const result = await platformProvider.files.saveFile({ buffer, fileName, mimeType: 'application/pdf' });
  if (result === 'failed') throw new Error('The PDF could not be saved.');
}
