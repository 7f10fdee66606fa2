import {
  createEmailSignature,
  createEmailTemplate,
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
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { RecordEditor } from '#core/record-editor.svelte.ts';

type Named = { name: string; is_default: boolean };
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

export class TemplateEditor extends RecordEditor<TemplateForm, EmailTemplate, TemplateToSave> {
  /** The name is asked for once the user has tried to save. */
  isNameMissing = $state(false);

  constructor() {
    super(templateFormOf(), {
      create: (body) => apiClient.call(createEmailTemplate, { body }),
      update: (emailTemplateId, body) =>
        apiClient.call(updateEmailTemplate, { params: { emailTemplateId }, body })
    });
  }

  /** The first template is the one that everybody means. */
  async openNew({ isFirst }: { isFirst: boolean }) {
    const company = await companyData.get();
    const { name = '', address = '', zip = '', city = '', phone = '' } = company ?? {};
    this.isNameMissing = false;
    this.open({
      ...templateFormOf(),
      is_default: isFirst,
      company_name: name,
      address: [address, [zip, city].filter(Boolean).join(' ')].filter(Boolean).join(', '),
      phone
    });
  }

  openTemplate = (template: EmailTemplate) => {
    this.isNameMissing = false;
    this.open(templateFormOf(template), template);
  };

  save = async () => {
    const { form } = this;
    this.isNameMissing = !form.name.trim();
    if (this.isSaving || this.isNameMissing) return false;
    try {
      await this.store(
        {
          name: form.name.trim(),
          is_default: form.is_default,
          company_name: form.company_name.trim() || null,
          address: form.address.trim() || null,
          phone: form.phone.trim() || null,
          website: form.website.trim() || null,
          header_html: null,
          footer_html: form.footer_text.trim() || null,
          template_html: buildTemplate(form)
        },
        this.editing ? 'emailTemplates.updated' : 'emailTemplates.created'
      );
      return true;
    } catch (error) {
      reportFailedDeed('errors.saving', error, failures);
      return false;
    }
  };
}

const signatureFormOf = (signature?: EmailSignature): SignatureForm => ({
  name: signature?.name ?? '',
  is_default: signature?.is_default ?? false,
  ...readSignatureSettings(signature?.content ?? '', signature?.name ?? ''),
  title: signature?.title ?? '',
  phone: signature?.phone ?? ''
});

export class SignatureEditor extends RecordEditor<SignatureForm, EmailSignature, SignatureToSave> {
  isNameMissing = $state(false);

  constructor() {
    super(signatureFormOf(), {
      create: (body) => apiClient.call(createEmailSignature, { body }),
      update: (emailSignatureId, body) =>
        apiClient.call(updateEmailSignature, { params: { emailSignatureId }, body })
    });
  }

  openNew({ isFirst }: { isFirst: boolean }) {
    this.isNameMissing = false;
    this.open({ ...signatureFormOf(), is_default: isFirst });
  }

  openSignature = (signature: EmailSignature) => {
    this.isNameMissing = false;
    this.open(signatureFormOf(signature), signature);
  };

  save = async () => {
    const { form } = this;
    this.isNameMissing = !form.name.trim();
    if (this.isSaving || this.isNameMissing) return false;
    const full_name = form.full_name.trim() || form.name.trim();
    try {
      await this.store(
        {
          name: form.name.trim(),
          title: form.title.trim(),
          phone: form.phone.trim(),
          is_default: form.is_default,
          content: buildSignature({ ...form, full_name })
        },
        this.editing ? 'emailSignatures.updated' : 'emailSignatures.created'
      );
      return true;
    } catch (error) {
      reportFailedDeed('errors.saving', error, failures);
      return false;
    }
  };
}
