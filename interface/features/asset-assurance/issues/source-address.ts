import type { Evidence } from '#contract/assurance-documents.ts';
import type { PortfolioIssue } from '#contract/assurance-issues.ts';
import { regionPath } from '#core/addresses.ts';
import { buildDriveDeepLink } from '#features/notifications/index.ts';
import { portfolioAddresses } from '../addresses.ts';
import { portfolioStore } from '../frame/portfolios.svelte.ts';

type Paper = { document_record_id: string; workspace_id: string; parent_node_id: string | null };

/** Opens a file in the drive, at a place in it; for who has no drive here, what the portfolio knows of it. */
export function fileAddress(
  file: Paper,
  evidence?: Pick<Evidence, 'page_number' | 'bounding_boxes' | 'content_version_id'>
) {
  const { current } = portfolioStore;
  if (current && !current.has_drive)
    return portfolioAddresses.documents(current.id, { document: file.document_record_id });
  return regionPath(
    buildDriveDeepLink({
      workspaceId: file.workspace_id,
      parentNodeId: file.parent_node_id,
      documentId: file.document_record_id,
      evidence
    }) ?? '/company/drive'
  );
}

/** Opens what a task comes of, at its page, with the place marked. */
export const sourceAddress = ({ source, source_page_number: page }: PortfolioIssue) =>
  source
    ? fileAddress(source, {
        page_number: page,
        bounding_boxes: source.bounding_boxes as Evidence['bounding_boxes'],
        content_version_id: source.content_version_id
      })
    : undefined;
