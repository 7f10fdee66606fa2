import type { EmailInbox } from '#contract/email-inboxes.ts';
import type { InboxRoutingConfiguration } from '#contract/integration-workflows.ts';

const usualConfidence = 0.8;

/** The form as it opens: as it was saved, with the mailboxes that are still there. */
export function startRouting(
  saved: InboxRoutingConfiguration | null | undefined,
  offered: Pick<EmailInbox, 'id'>[],
  usualFolder: string
): InboxRoutingConfiguration {
  const all = offered.map(({ id }) => id);
  const kept = all.filter((id) => saved?.inbox_ids.includes(id));
  return {
    inbox_ids: kept.length > 0 ? kept : all,
    base_folder_name: saved?.base_folder_name ?? usualFolder,
    path_segments: saved?.path_segments.length
      ? [...saved.path_segments]
      : ['year', 'document_type', 'supplier'],
    minimum_confidence: saved?.minimum_confidence || usualConfidence,
    version: saved?.version ?? 0
  };
}
