import { readFile } from 'node:fs/promises';
import { createPdfBuilder } from '#pdf-templates/builder.ts';

export const { generateInvoice, generatePaperOtpremnica, generateDelivery, generateInternalAct } =
  createPdfBuilder((file) => readFile(file));
