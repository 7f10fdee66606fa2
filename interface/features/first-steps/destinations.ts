import type { FirstSteps, FirstStepsGoal } from '#contract/first-steps.ts';
import type { Region } from '#contract/shapes.ts';

/** `documents` are those that the company sends, `incoming` those that it receives. */
export type Destinations = Partial<Record<'configuration' | 'draft' | 'documents' | 'incoming', string>>;

const configuration = '/company/settings?tab=invoices&subtab=invoice-style';

/**
 * Where the steps lead inside a company, written without region. A page that is new in the application adds its
 * address here; a step without one is left out.
 */
const destinations: Record<Region, Record<FirstStepsGoal, Destinations>> = {
  rs: {
    efakture: {
      configuration,
      draft: '/company/invoices/add/380',
      documents: '/company/domace/invoices',
      incoming: '/company/domace/purchases'
    },
    eotpremnice: {
      configuration,
      draft: '/company/otpremnice/add',
      documents: '/company/otpremnice/OUT',
      incoming: '/company/otpremnice/IN'
    }
  },
  eu: {
    efakture: {
      configuration,
      draft: '/company/invoices/add/foreign',
      documents: '/company/strane/invoices'
    },
    // Without an exchange, notes stay on paper, and none arrive.
    eotpremnice: {
      configuration,
      draft: '/company/otpremnice/paper',
      documents: '/company/otpremnice/OUT'
    }
  }
};

export const destinationsOf = ({ region, goal }: Pick<FirstSteps, 'region' | 'goal'>) =>
  destinations[region ?? 'rs'][goal ?? 'efakture'];
