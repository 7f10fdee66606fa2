import { exceptionKinds, type ApCase, type ApException } from '#contract/payables.ts';
import { exact, minus, times } from '#domain/money.ts';
import { formatPercent } from '#core/format.ts';
import { translate, translateAny } from '#core/language.svelte.ts';
import { writeQuantity } from '#core/units.ts';
import { formatApDecimal, writeApMoney } from './decimal.ts';

/** What holds an invoice up says more than that something does. */
export const stateText = ({ state, exception_kind: kind }: Pick<ApCase, 'state' | 'exception_kind'>) =>
  state === 'exception' && kind
    ? translate(`accountsPayable.kinds.${kind}`)
    : translate(`accountsPayable.states.${state}`);

/** The accounting system's own codes have words where they are known. */
export const codeText = (code: string) =>
  code && translateAny(`accountsPayable.codes.${code}`, { default: code });

/** What a checkpoint notes: the kind of an exception, and what it was about. */
export function noteText(note: string) {
  const [kind = '', ...about] = note.split(': ');
  const known = exceptionKinds.find((name) => name === kind);
  if (!known) return codeText(note);
  return [translate(`accountsPayable.kinds.${known}`), codeText(about.join(': '))].filter(Boolean).join(': ');
}

/** By how much a price went up, in percent with one decimal. */
function riseOf({ expected, actual }: Pick<ApException, 'expected' | 'actual'>) {
  const [before, more] = [exact(expected), minus(exact(actual), exact(expected))];
  const inThousands = times(more, exact(1000));
  const scale = Math.max(before.scale, inThousands.scale);
  const units = ({ units: value, scale: own }: typeof before) => value * 10n ** BigInt(scale - own);
  return before.units ? Number((units(inThousands) * 2n + units(before)) / (2n * units(before))) / 10 : 0;
}

/** Where the units differ, each quantity bears its own. */
export function quantityText(text: string) {
  const [quantity = '', unit] = text.split(' ');
  return unit ? writeQuantity(quantity, unit) : formatApDecimal(quantity);
}

/** One sentence that says what is wrong; `invoice` is the other one that it speaks of, where that is known. */
export function exceptionSentence(exception: ApException, invoice = '') {
  const { kind, expected, actual } = exception;
  if (kind === 'price_differs') {
    const percent = formatPercent(riseOf(exception));
    return invoice
      ? translate('accountsPayable.sentences.price_differs', { values: { percent, invoice } })
      : translate('accountsPayable.sentences.price_rose', { values: { percent } });
  }
  const quantities = { expected: quantityText(expected), actual: quantityText(actual) };
  if (kind === 'quantity_differs') {
    return translate('accountsPayable.sentences.quantity_differs', { values: quantities });
  }
  if (kind === 'billed_before') {
    return invoice
      ? translate('accountsPayable.sentences.billed_before', { values: { ...quantities, invoice } })
      : translate('accountsPayable.sentences.billed_elsewhere', { values: quantities });
  }
  if (kind === 'receipt_missing') {
    return translate('accountsPayable.sentences.receipt_missing', { values: { expected } });
  }
  if (kind === 'posted_withdrawn') {
    return translate('accountsPayable.sentences.posted_withdrawn', { values: { document: actual } });
  }
  return translate('accountsPayable.sentences.posting_refused', { values: { reason: codeText(actual) } });
}

export const costSentence = ({ difference, currency }: ApException) =>
  difference === null
    ? ''
    : translate('accountsPayable.sentences.cost', { values: { amount: writeApMoney(difference, currency) } });

/** Who has to act. */
export function waitsForText({ waits_for: [name, ...others], state }: Pick<ApCase, 'waits_for' | 'state'>) {
  if (!name)
    return ['exception', 'ready', 'posting_failed', 'reversal'].includes(state)
      ? translate('accountsPayable.unassigned')
      : '';
  return others.length > 0
    ? translate('accountsPayable.approvers', { values: { name, count: others.length } })
    : name;
}
