import type { EmailRuleForm } from '#contract/email-rules.ts';

type Suggestion = Omit<EmailRuleForm, 'is_active'> & { source: string; rationale: string; warning: string };

/** The page of the mail's rules takes this over and opens it for editing. */
export function handOverMailRule(suggestion: Partial<Suggestion>) {
  const usual: Suggestion = {
    name: '',
    description: '',
    conditions: [],
    condition_logic: 'all',
    actions: [],
    apply_to: 'incoming',
    inbox_ids: [],
    priority: 10,
    source: 'template_gallery',
    rationale: '',
    warning: ''
  };
  try {
    const draft = { suggestion: { ...usual, ...suggestion } };
    sessionStorage.setItem('velmora.emailAutomationDraft', JSON.stringify(draft));
  } catch {
    // Then the page opens without it.
  }
}
