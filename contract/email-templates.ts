import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { cut, Id, nullable, OperationId, seen } from './shapes.ts';

const Name = Type.String({ pattern: '\\S', maxLength: 200 });
const Text = Type.String({ maxLength: 500 });
const Html = Type.String({ maxLength: 200_000 });

const templateForm = {
  name: Name,
  is_default: Type.Boolean(),
  company_name: nullable(Text),
  address: nullable(Text),
  phone: nullable(Text),
  website: nullable(Text),
  header_html: Type.Null(),
  footer_html: nullable(Type.String({ maxLength: 10_000 })),
  /** With "{{LOGO_URL}}" and "{{BODY}}", and the choices it was made of in its attribute data-settings. */
  template_html: Html
};

/** The frame of a company's outgoing messages. */
export const EmailTemplate = Type.Object({ ...templateForm, id: Id, version: Type.Integer(), ...cut });
export type EmailTemplate = Static<typeof EmailTemplate>;

export const listEmailTemplates = endpoint('GET', '/email/templates', {
  access: company('email-access', 'settings-access'),
  answer: Type.Array(EmailTemplate)
});

export const getEmailTemplate = endpoint('GET', '/email/templates/:emailTemplateId', {
  access: company('email-access', 'settings-access'),
  answer: EmailTemplate
});

/** One that becomes the default takes that from the others. */
export const createEmailTemplate = endpoint('POST', '/email/templates', {
  access: company('settings-access'),
  body: Type.Object({ ...templateForm, operation_id: Type.Optional(OperationId) }),
  answer: EmailTemplate
});

export const updateEmailTemplate = endpoint('PUT', '/email/templates/:emailTemplateId', {
  access: company('settings-access'),
  body: Type.Object({ ...templateForm, ...seen }),
  answer: EmailTemplate
});

/** Drafts that have chosen it go without one. */
export const deleteEmailTemplate = endpoint('DELETE', '/email/templates/:emailTemplateId', {
  access: company('settings-access'),
  answer: Nothing
});

const signatureForm = {
  name: Name,
  title: Text,
  phone: Text,
  is_default: Type.Boolean(),
  /** HTML with the choices it was made of in its attribute data-sig-settings. */
  content: Html
};

export const EmailSignature = Type.Object({ ...signatureForm, id: Id, version: Type.Integer(), ...cut });
export type EmailSignature = Static<typeof EmailSignature>;

export const listEmailSignatures = endpoint('GET', '/email/signatures', {
  access: company('email-access', 'settings-access'),
  answer: Type.Array(EmailSignature)
});

export const getEmailSignature = endpoint('GET', '/email/signatures/:emailSignatureId', {
  access: company('email-access', 'settings-access'),
  answer: EmailSignature
});

export const createEmailSignature = endpoint('POST', '/email/signatures', {
  access: company('settings-access'),
  body: Type.Object({ ...signatureForm, operation_id: Type.Optional(OperationId) }),
  answer: EmailSignature
});

export const updateEmailSignature = endpoint('PUT', '/email/signatures/:emailSignatureId', {
  access: company('settings-access'),
  body: Type.Object({ ...signatureForm, ...seen }),
  answer: EmailSignature
});

export const deleteEmailSignature = endpoint('DELETE', '/email/signatures/:emailSignatureId', {
  access: company('settings-access'),
  answer: Nothing
});
