import type { EndedWays, WaysIn } from '#contract/people.ts';
import type { IconName } from '#components/icons.ts';
import type { FailureTexts, PlainMessageKey } from '#core/failures.ts';

/** What is asked where somebody may do less, and would still get in by what he has made or shared. */
export type LessAccess = {
  title: string;
  note: string;
  /** The deed, with which the chosen ways end, too. */
  label: string;
  icon: IconName;
  send: (ended: EndedWays) => Promise<unknown>;
  success: PlainMessageKey;
  failures: FailureTexts;
  ways: WaysIn | ((signal: AbortSignal) => Promise<WaysIn>);
  /** Whoever leaves needs no links any more. */
  endsLinks?: boolean;
  /** He may do less already: only the ways are left to be ended. */
  isLess?: boolean;
};

/**
 * The company's own programs may live by his keys, and an ended key never comes back. Partners may need their folders, and
 * whoever stays goes on with what he has shared for his work.
 */
export const nothingEnds = { ends_links: false, ends_programs: false, ends_shares: false };

export const hasWays = ({ links, partners, programs, locked_programs: locked }: WaysIn) =>
  links + partners.length + programs.length + locked > 0;
