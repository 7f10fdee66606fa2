import Type, { type Static } from 'typebox';
import { Bytes, company, endpoint } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

export const exportStatuses = ['pending', 'running', 'completed', 'failed', 'cancelled'] as const;

/** What an export leaves out, and tells so: `dataExport.missing` has the words. */
export const leftOutOfExports = ['exchange', 'versions', 'secrets', 'mails', 'others'] as const;

/** All of a company's data in one file: tables for spreadsheets, documents, and a list of both with their hashes. */
export const CompanyDataExport = Type.Object({
  id: Id,
  status: Type.Enum([...exportStatuses]),
  /** In percent. */
  progress: Type.Integer(),
  created_at: Instant,
  username: Type.String(),
  /** Once it is completed. `total_size` is for people: "12.4 MB". */
  result: nullable(Type.Object({ total_files: Type.Integer(), total_size: Type.String() })),
  /** The files of older exports are deleted. */
  downloadable: Type.Boolean()
});
export type CompanyDataExport = Static<typeof CompanyDataExport>;

/** The newest first. */
export const listDataExports = endpoint('GET', '/company/:companyId/exports', {
  access: company('*'),
  answer: Type.Array(CompanyDataExport)
});

/** Goes on while nobody watches, also after a restart; refused with EXPORT_RUNNING while there is one. */
export const startDataExport = endpoint('POST', '/company/:companyId/exports', {
  access: company('*'),
  body: Type.Object({ operation_id: Type.Optional(OperationId) }),
  answer: CompanyDataExport
});

export const downloadDataExport = endpoint('GET', '/company/:companyId/exports/:exportId/download', {
  access: company('*'),
  answer: Bytes
});
