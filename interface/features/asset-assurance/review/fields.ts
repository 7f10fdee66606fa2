import type { EntityType } from '#contract/asset-assurance.ts';
import type { Evidence } from '#contract/assurance-documents.ts';
import type {
  EntityField,
  FieldClaim,
  FieldDataType,
  ResolutionState,
  ReviewValue
} from '#contract/assurance-values.ts';
import { stableStringify } from '#core/format.ts';
import type { EvidenceBox } from '#features/documents/index.ts';

/** A paper, and what of it a reviewer should look at. */
export type PaperPlace = {
  /** What it tells: the same place is shown anew for something else. */
  of: string;
  documentId: string;
  version: string;
  title: string;
  page: number;
  boxes: EvidenceBox[];
  quote: string;
  /** Where it opens in the drive. */
  workspaceId?: string;
  parentNodeId?: string;
  isGone?: boolean;
};

/** One field of a place, as the review's lists show it. */
export type ReviewField = {
  id: string;
  entityId: string;
  entityName: string;
  entityType: EntityType;
  fieldKey: string;
  label: string;
  dataType: FieldDataType;
  /** What waits to be confirmed, else what counts. */
  value: unknown;
  /** What counts now. */
  resolved: unknown;
  state: ResolutionState;
  /** Of its resolution; 0 before the first decision. */
  version: number;
  /** The value that waits, and its paper, which can be shown before all others are known. */
  claimId: string;
  place?: PaperPlace;
};

const placeOf = (
  of: string,
  { documentId, title }: { documentId: string; title: string },
  evidence: Evidence | undefined
): PaperPlace => ({
  of,
  documentId,
  title,
  version: evidence?.content_version_id ?? '',
  page: evidence?.page_number ?? 0,
  boxes: Array.isArray(evidence?.bounding_boxes) ? evidence.bounding_boxes : [],
  quote: evidence?.quoted_text ?? ''
});

export const fieldOfValue = (value: ReviewValue): ReviewField => ({
  id: `${value.entity_id}:${value.field_key}`,
  entityId: value.entity_id,
  entityName: [value.building_name, value.entity_name].filter(Boolean).join(', '),
  entityType: value.entity_type,
  fieldKey: value.field_key,
  label: value.field_label || value.field_key,
  dataType: value.data_type,
  value: value.normalized_value,
  resolved: value.resolved_value,
  state: value.conflict ? 'conflict' : 'needs_review',
  version: value.resolution_version || 0,
  claimId: value.claim_id,
  place: value.document_record_id
    ? placeOf(
        value.claim_id,
        { documentId: value.document_record_id, title: value.document_title },
        value.evidence
      )
    : undefined
});

type Entity = { id: string; display_name: string; entity_type: EntityType };
export const fieldOfEntity = (entity: Entity, { definition, resolution }: EntityField): ReviewField => ({
  id: `${entity.id}:${definition.field_key}`,
  entityId: entity.id,
  entityName: entity.display_name,
  entityType: entity.entity_type,
  fieldKey: definition.field_key,
  label: definition.label,
  dataType: definition.data_type,
  value: resolution.resolved_value,
  resolved: resolution.resolved_value,
  state: resolution.state,
  version: resolution.version || 0,
  claimId: ''
});

/** The same field after a decision. */
export const withResolution = (
  field: ReviewField,
  { resolution }: Pick<EntityField, 'resolution'>
): ReviewField => ({
  ...field,
  value: resolution.resolved_value,
  resolved: resolution.resolved_value,
  state: resolution.state,
  version: resolution.version,
  claimId: ''
});

/** Whether a value is the one that holds at its place. */
export const countsIn = ({ resolved }: ReviewField, { normalized_value: value }: FieldClaim) =>
  resolved !== null && stableStringify(value) === stableStringify(resolved);

/** What a value was read from; nothing for what a person has entered. */
export const placeOfClaim = (claim: FieldClaim): PaperPlace | undefined =>
  claim.document_record_id
    ? {
        ...placeOf(
          claim.id,
          { documentId: claim.document_record_id, title: claim.document_title },
          claim.evidence
        ),
        workspaceId: claim.document_workspace_id,
        parentNodeId: claim.document_parent_node_id,
        isGone: claim.is_gone
      }
    : undefined;
