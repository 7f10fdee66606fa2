import type { Region } from '#contract/shapes.ts';
import type { InvoiceTemplateId } from '#domain/invoice-style.ts';
import { sampleInvoice } from '#pdf-templates/sample-invoice.ts';
import { invoiceTemplates } from '#pdf-templates/templates.ts';
import { pdfBuilder } from '#core/pdf-builder.ts';
import { drawFirstPage } from './pdf-pages.ts';

const width = 110;

/** A small picture of each template, one after the other so that the preview needn't wait for them all. */
export class TemplateThumbnails {
  pictures = $state.raw<Partial<Record<InvoiceTemplateId, ImageData>>>({});

  async draw(region: Region, signal: AbortSignal) {
    for (const { id } of invoiceTemplates) {
      const pdf = await pdfBuilder.generateInvoice({ ...sampleInvoice(region), style: { template_id: id } });
      const picture = await drawFirstPage(
        pdf,
        (pageWidth) => ({ scale: width / pageWidth, ratio: 2 }),
        () => !signal.aborted
      );
      if (!picture) return;
      this.pictures = { ...this.pictures, [id]: picture };
    }
  }
}
