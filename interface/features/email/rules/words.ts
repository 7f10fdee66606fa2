import { documentKinds, type DocumentKind } from '#contract/drive-search.ts';
import type { EmailRuleAction, EmailRuleActionType, EmailRuleCondition } from '#contract/email-rules.ts';
import type { IconName } from '#components/icons.ts';
import { translate } from '#core/language.svelte.ts';

export const actionIcons = {
  save_to_drive: 'lucide:folder-down',
  archive_document: 'lucide:archive',
  forward_to: 'lucide:forward',
  apply_label: 'lucide:tag',
  notify: 'lucide:bell'
} satisfies Record<EmailRuleActionType, IconName>;

export function valueText({ field, value }: EmailRuleCondition) {
  if (field === 'has_attachment')
    return translate(value === 'true' ? 'emailAutomation.yes' : 'emailAutomation.no');
  return field === 'document_type' && documentKinds.includes(value as DocumentKind)
    ? translate(`aiSearch.docType.${value as DocumentKind}`)
    : value;
}

/** Yes or no, and kinds, need no verb. */
export const operatorText = ({ field, operator }: EmailRuleCondition) =>
  field === 'has_attachment' || field === 'document_type'
    ? ''
    : translate(`emailAutomation.operators.${operator}`);

export const conditionText = (condition: EmailRuleCondition) =>
  [translate(`emailAutomation.fields.${condition.field}`), operatorText(condition), valueText(condition)]
    .filter(Boolean)
    .join(' ');

/** What an action works with: a place, an address, a label. */
export function detailOf({ type, config }: EmailRuleAction) {
  if (type === 'save_to_drive') return config.folder_path ?? '';
  if (type === 'archive_document')
    return [config.group_name, config.subgroup_name].filter(Boolean).join(' / ');
  if (type === 'forward_to') return config.email ?? '';
  return type === 'apply_label' ? (config.label ?? '') : (config.message ?? '');
}
