import type { InvoiceTemplateId } from '#domain/invoice-style.ts';
import type { Layout } from '../design.ts';
import { branded } from './branded.ts';
import { business } from './business.ts';
import { classic } from './classic.ts';
import { compact } from './compact.ts';
import { editorial } from './editorial.ts';
import { executive } from './executive.ts';
import { ledger } from './ledger.ts';
import { minimal } from './minimal.ts';
import { modern } from './modern.ts';
import { sidebar } from './sidebar.ts';
import { studio } from './studio.ts';

export const layouts: Record<InvoiceTemplateId, Layout> = {
  branded,
  business,
  classic,
  compact,
  editorial,
  executive,
  ledger,
  minimal,
  modern,
  sidebar,
  studio
};
