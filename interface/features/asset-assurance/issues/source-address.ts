import type { Evidence } from '#contract/assurance-documents.ts';
import type { PortfolioIssue } from '#contract/assurance-issues.ts';
import { regionPath } from '#core/addresses.ts';
import { buildDriveDeepLink } from '#features/notifications/index.ts';

type Paper = { document_record_id: string; workspace_id: string; parent_node_id: string | null };

/** Opens a file in the drive. */
export const fileAddress = (
  file: Paper,
  evidence?: Pick<Evidence, 'page_number' | 'bounding_boxes' | 'content_version_id'>
) =>
  regionPath(
    buildDriveDeepLink({
      workspaceId: file.workspace_id,
      parentNodeId: file.parent_node_id,
      documentId: file.document_record_id,
      evidence
    }) ?? '/company/drive'
  );

/** Opens what a task comes of, at its page, with the place marked. */
export const sourceAddress = ({ source, source_page_number: page }: PortfolioIssue) =>
  source
    ? fileAddress(source, {
        page_number: page,
        bounding_boxes: source.bounding_boxes as Evidence['bounding_boxes'],
        content_version_id: source.content_version_id
      })
    : undefined;
