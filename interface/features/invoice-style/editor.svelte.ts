import { getCompanyData, type CompanyData } from '#contract/company.ts';
import { changeInvoiceStyle } from '#contract/invoice-style.ts';
import type { InvoiceStyle, InvoiceTemplateId } from '#domain/invoice-style.ts';
import { Action } from '#core/action.svelte.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { statusOf } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { findTemplate } from '#pdf-templates/templates.ts';

const styleOf = (company: CompanyData) => ({ ...(company.invoice_style as InvoiceStyle | null) });

/** The company's invoice style while it is being changed. */
export class StyleEditor {
  style = $state<InvoiceStyle>({});
  company = $state.raw<CompanyData>();
  readonly isChanged = $derived(
    this.company !== undefined &&
      stableStringify(this.style) !== stableStringify(this.company.invoice_style ?? {})
  );

  readonly #own = new OwnChanges<InvoiceStyle, CompanyData>({
    read: (companyId) => apiClient.call(getCompanyData, { params: { companyId } }),
    formOf: styleOf,
    labels: {
      template_id: 'invoiceStyle.template',
      accent_color: 'invoiceStyle.accentColor',
      secondary_color: 'invoiceStyle.secondaryColor',
      font_size: 'invoiceStyle.fontSize',
      logo_size: 'invoiceStyle.logoSize',
      table_header_style: 'invoiceStyle.tableHeader',
      header_mode: 'invoiceStyle.headerMode',
      number_position: 'invoiceStyle.numberPosition',
      footer_text: 'invoiceStyle.footerText',
      header_image: 'invoiceStyle.headerImage',
      signature_image: 'invoiceStyle.signatureImage',
      stamp_image: 'invoiceStyle.stampImage'
    },
    written: () => $state.snapshot(this.style),
    fill: (style) => (this.style = style),
    started: (company) => (this.company = company)
  });

  load = async (companyId: string | null, signal: AbortSignal) => {
    this.company = undefined;
    if (!companyId) return;
    this.#take(await apiClient.call(getCompanyData, { params: { companyId }, signal }));
  };

  /** Each template brings its own letters, which other documents of the company use too. */
  chooseTemplate(id: InvoiceTemplateId) {
    this.style.template_id = id;
    this.style.font_family = findTemplate(id).fontFamily;
  }

  readonly save = new Action({
    label: 'common.save',
    icon: 'lucide:save',
    success: 'success.settingsSaved',
    failed: 'invoiceStyle.notSaved',
    failures: { VERSION_CONFLICT: 'errors.recordChangedMeanwhile' },
    run: async () => {
      const { id: companyId, version } = this.company!;
      const sent = $state.snapshot(this.style);
      const body = { style: sent, version };
      const saved = await whileSaving(
        apiClient.call(changeInvoiceStyle, { params: { companyId }, body })
      ).catch(async (error: unknown) => {
        // Once the user has heard that somebody changed the company meanwhile, his next save counts.
        if (statusOf(error) === 409) await this.#own.catchUp(companyId, error);
        throw error;
      });
      // What was changed while it was being saved stays on the screen.
      if (stableStringify(this.style) === stableStringify(sent)) this.#take(saved);
      else this.company = saved;
      notifySettingsChanged('invoice-style');
    }
  });

  #take(company: CompanyData) {
    this.company = company;
    this.style = styleOf(company);
    this.#own.start();
  }
}
