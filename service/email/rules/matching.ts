import type { EmailRuleCondition } from '#contract/email-rules.ts';
import { foldText } from '#domain/search-text.ts';

/** What rules look at in a message. */
export type Facts = {
  from: string;
  to: string;
  subject: string;
  body: string;
  files: string[];
  documentTypes: string[];
  /** The sender isn't who he claims to be. */
  isForged: boolean;
};

type Question = { conditions: EmailRuleCondition[]; logic: 'all' | 'any'; facts: Facts };

/** Whether a rule holds. Made for a worker thread: a user's pattern can keep a processor busy for ever. */
export function holds({ conditions, logic, facts }: Question) {
  const results = conditions.map((condition) => meets(condition, facts));
  return results.length > 0 && (logic === 'all' ? results.every(Boolean) : results.some(Boolean));
}

/** Which of several messages a rule would catch. */
export const holdsFor = ({ messages, ...rule }: Omit<Question, 'facts'> & { messages: Facts[] }) =>
  messages.map((facts) => holds({ ...rule, facts }));

function meets({ field, operator, value }: EmailRuleCondition, facts: Facts): boolean {
  if (field === 'has_attachment') return facts.files.length > 0 === (value === 'true');
  if (field === 'document_type') return facts.documentTypes.includes(value);
  // Anybody can write a known address into a message, so a forged one proves nothing.
  if (field === 'from' && facts.isForged) return false;
  const texts = field === 'attachment_name' ? facts.files : [facts[field]];
  if (operator === 'matches_regex') {
    const pattern = new RegExp(value, 'iu');
    return texts.some((text) => pattern.test(text));
  }
  const wanted = foldText(value);
  const folded = texts.map(foldText);
  switch (operator) {
    case 'contains':
      return folded.some((text) => text.includes(wanted));
    case 'not_contains':
      return folded.every((text) => !text.includes(wanted));
    case 'equals':
      // A sender is known by his address or his name.
      return folded.some(
        (text) => text === wanted || text.split(/[<>]/).some((part) => part.trim() === wanted)
      );
    case 'starts_with':
      return folded.some((text) => text.startsWith(wanted));
    case 'ends_with':
      return folded.some((text) => text.replace(/>$/, '').endsWith(wanted));
    default:
      return false;
  }
}
