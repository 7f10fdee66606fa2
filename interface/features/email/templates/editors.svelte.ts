import {
  createEmailSignature,
  createEmailTemplate,
  getEmailSignature,
  getEmailTemplate,
  updateEmailSignature,
  updateEmailTemplate,
  type EmailSignature,
  type EmailTemplate
} from '#contract/email-templates.ts';
import type { Body } from '#contract/endpoint.ts';
import {
  buildSignature,
  buildTemplate,
  readSignatureSettings,
  readTemplateSettings,
  type SignatureContent,
  type TemplateContent
} from '#domain/email-frames.ts';
import { companyData } from '#core/company-data.ts';
import { reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { RecordEditor } from '#core/record-editor.svelte.ts';

export type Named = { name: string; is_default: boolean };
export type Frame = { id: string; version: number } & Named;
type TemplateForm = Named & TemplateContent;
type SignatureForm = Named & SignatureContent;
type TemplateToSave = Omit<Body<typeof createEmailTemplate>, 'operation_id'>;
type SignatureToSave = Omit<Body<typeof createEmailSignature>, 'operation_id'>;

const failures = { VERSION_CONFLICT: 'errors.recordChangedMeanwhile' } as const;

const templateFormOf = (template?: EmailTemplate): TemplateForm => ({
  name: template?.name ?? '',
  is_default: template?.is_default ?? false,
  ...readTemplateSettings(template?.template_html ?? ''),
  company_name: template?.company_name ?? '',
  address: template?.address ?? '',
  phone: template?.phone ?? '',
  website: template?.website ?? '',
  footer_text: template?.footer_html ?? ''
});

/** What letters are framed with. The first of a kind is the one that everybody means. */
export abstract class FrameEditor<
  Form extends Named,
  Item extends Frame,
  Sent extends object
> extends RecordEditor<Form, Item, Sent> {
  /** The name is asked for once the user has tried to save. */
  isNameMissing = $state(false);
  protected abstract readonly done: { created: PlainMessageKey; updated: PlainMessageKey };

  protected abstract startForm(): Form | Promise<Form>;
  protected abstract toRecord(form: Form): Sent;

  openNew = async ({ isFirst }: { isFirst: boolean }) => {
    const form = await this.startForm();
    // The user was quicker, and writes already.
    if (this.isOpen) return;
    this.isNameMissing = false;
    this.open({ ...form, is_default: isFirst });
  };

  openItem = (item: Item) => {
    this.isNameMissing = false;
    this.openRecord(item);
  };

  save = async (follow: () => Promise<unknown>) => {
    const { form } = this;
    this.isNameMissing = !form.name.trim();
    if (this.isSaving || this.isNameMissing) return;
    try {
      await this.store(this.toRecord(form), this.editing ? this.done.updated : this.done.created, follow);
    } catch (error) {
      this.failure.keep(reportFailedDeed('errors.saving', error, failures));
    }
  };
}

export class TemplateEditor extends FrameEditor<TemplateForm, EmailTemplate, TemplateToSave> {
  protected readonly done = { created: 'emailTemplates.created', updated: 'emailTemplates.updated' } as const;

  constructor() {
    super(
      templateFormOf(),
      {
        create: (body) => apiClient.call(createEmailTemplate, { body }),
        update: (emailTemplateId, body) =>
          apiClient.call(updateEmailTemplate, { params: { emailTemplateId }, body })
      },
      {
        formOf: templateFormOf,
        read: (emailTemplateId) => apiClient.call(getEmailTemplate, { params: { emailTemplateId } }),
        labels: {
          name: 'emailTemplates.name',
          layout: 'emailTemplates.layout',
          accent_color: 'emailTemplates.color',
          font: 'emailTemplates.font',
          company_name: 'emailTemplates.companyName',
          phone: 'emailTemplates.phone',
          address: 'emailTemplates.address',
          website: 'emailTemplates.website',
          footer_text: 'emailTemplates.footer'
        }
      }
    );
  }

  protected async startForm() {
    const company = await companyData.get();
    const { name = '', address = '', zip = '', city = '', phone = '' } = company ?? {};
    return {
      ...templateFormOf(),
      company_name: name,
      address: [address, [zip, city].filter(Boolean).join(' ')].filter(Boolean).join(', '),
      phone
    };
  }

  protected toRecord(form: TemplateForm) {
    return {
      name: form.name.trim(),
      is_default: form.is_default,
      company_name: form.company_name.trim() || null,
      address: form.address.trim() || null,
      phone: form.phone.trim() || null,
      website: form.website.trim() || null,
      header_html: null,
      footer_html: form.footer_text.trim() || null,
      template_html: buildTemplate(form)
    };
  }
}

const signatureFormOf = (signature?: EmailSignature): SignatureForm => ({
  name: signature?.name ?? '',
  is_default: signature?.is_default ?? false,
  ...readSignatureSettings(signature?.content ?? '', signature?.name ?? ''),
  title: signature?.title ?? '',
  phone: signature?.phone ?? ''
});

export class SignatureEditor extends FrameEditor<SignatureForm, EmailSignature, SignatureToSave> {
  protected readonly done = {
    created: 'emailSignatures.created',
    updated: 'emailSignatures.updated'
  } as const;

  constructor() {
    super(
      signatureFormOf(),
      {
        create: (body) => apiClient.call(createEmailSignature, { body }),
        update: (emailSignatureId, body) =>
          apiClient.call(updateEmailSignature, { params: { emailSignatureId }, body })
      },
      {
        formOf: signatureFormOf,
        read: (emailSignatureId) => apiClient.call(getEmailSignature, { params: { emailSignatureId } }),
        labels: {
          name: 'emailSignatures.name',
          full_name: 'emailSignatures.fullName',
          title: 'emailSignatures.jobTitle',
          phone: 'emailTemplates.phone',
          style: 'emailSignatures.style',
          accent_color: 'emailTemplates.color'
        }
      }
    );
  }

  protected startForm() {
    return signatureFormOf();
  }

  protected toRecord(form: SignatureForm) {
    const full_name = form.full_name.trim() || form.name.trim();
    return {
      name: form.name.trim(),
      title: form.title.trim(),
      phone: form.phone.trim(),
      is_default: form.is_default,
      content: buildSignature({ ...form, full_name })
    };
  }
}
