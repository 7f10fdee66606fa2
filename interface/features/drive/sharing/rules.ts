import type { ReceivedShareRule } from '#contract/share-received.ts';
import { translate } from '#core/language.svelte.ts';

type Places = Pick<ReceivedShareRule, 'company' | 'workspace' | 'folder'>;

/** "Sava Oprema / Drive / Invoices / 2026". */
export function receivedShareRuleDestinationLabel({ company, workspace, folder }: Places) {
  if (!folder.name) return `${company.name} / ${translate('common.folderHidden')}`;
  const path = folder.path.trim();
  const namesDrive = path === workspace.name || path.startsWith(`${workspace.name} / `);
  // The top of a drive is called like the drive.
  const way = path || (folder.name === workspace.name ? '' : folder.name);
  return [company.name, path && namesDrive ? '' : workspace.name, way].filter(Boolean).join(' / ');
}

/** What is sent for a stored rule, with what has changed. */
export function receivedShareRulePayload(
  rule: ReceivedShareRule,
  changes: Partial<ReturnType<typeof termsOf>> = {}
) {
  return { ...termsOf(rule), ...changes };
}

const termsOf = ({
  name,
  source_company_id,
  shared_by_id,
  company_id,
  workspace_id,
  parent_node_id,
  is_active,
  priority,
  version
}: ReceivedShareRule) => ({
  name,
  source_company_id,
  shared_by_id,
  company_id,
  workspace_id,
  parent_node_id,
  is_active,
  priority,
  version
});
