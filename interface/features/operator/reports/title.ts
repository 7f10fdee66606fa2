import type { UserReportRow } from '#contract/admin-reports.ts';
import { splitHeadline } from '#core/format.ts';

/** By what an operator knows a report again: its first sentence, else what was asked of the service. */
export const titleOf = ({ description, method, path }: UserReportRow) =>
  splitHeadline(description.trim()).headline || `${method} ${path}`;
