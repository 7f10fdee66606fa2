/*
 * Gives an activity event its category. The path decides first, then the subject, and a subject
 * that the table lacks, even an empty one, becomes 'OTHER'. So 'invoice' is 'INVOICE' in general,
 * but 'ADMIN' under '/admin/'.
 */
import type { AuditCategory } from '#contract/admin-activity.ts';

/**
 * `Partial` makes each lookup possibly undefined, which keeps the fallback in `categoryOf`
 * necessary to the type checker. A new subject needs a line here, or it lands in 'OTHER'.
 */
const ofSubject: Partial<Record<string, AuditCategory>> = {
  signIn: 'AUTH',
  signOut: 'AUTH',
  password: 'SECURITY',
  accountSecurity: 'SECURITY',
  account: 'USER',
  member: 'USER',
  role: 'SECURITY',
  apiKey: 'SECURITY',
  webhook: 'COMPANY',
  assistant: 'SECURITY',
  mailbox: 'DOCUMENT',
  mailRule: 'DOCUMENT',
  mail: 'DOCUMENT',
  accountant: 'PARTNER',
  bankAccount: 'COMPANY',
  dataExport: 'COMPANY',
  warehouse: 'STORAGE',
  stock: 'STORAGE',
  invoiceStyle: 'COMPANY',
  numbering: 'COMPANY',
  invoiceTemplate: 'INVOICE',
  invoice: 'INVOICE',
  payable: 'INVOICE',
  receipt: 'INVOICE',
  article: 'SELLABLE',
  partner: 'PARTNER',
  calendar: 'COMPANY',
  note: 'DOCUMENT',
  address: 'LOCATION',
  despatch: 'DOCUMENT',
  registry: 'ARHIVA',
  deadline: 'ARHIVA',
  archive: 'ARHIVA',
  drive: 'DRIVE',
  file: 'DRIVE',
  share: 'DRIVE',
  exchange: 'INVOICE',
  notifications: 'COMPANY',
  company: 'COMPANY'
};

/** What an operator does in the console is his work, whatever it concerns. */
export const categoryOf = (path: string, subject: string): AuditCategory =>
  path.startsWith('/admin/') ? 'ADMIN' : (ofSubject[subject] ?? 'OTHER');
