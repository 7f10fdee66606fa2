import { checkBuyer, getExchangeLists } from '#contract/reference.ts';
import { handle } from '../core/handle.ts';
import { exemptionReasons } from './exemption-reasons.ts';
import { findParticipant } from './participants.ts';
import './tables.ts';
import { exchangeUnits } from './units.ts';

handle(getExchangeLists, () => ({
  unit_measures: exchangeUnits,
  unit_measures_live: true,
  exemption_reasons: exemptionReasons
}));

handle(checkBuyer, ({ db, body }) => {
  const participant = findParticipant(db, body.pib, body.jbkjs);
  return {
    found: participant !== undefined,
    lookup_failed: false,
    error: null,
    name: participant?.name ?? '',
    mb: participant?.mb ?? '',
    jbkjs: participant?.jbkjs ?? '',
    crf_eligible: Boolean(participant?.jbkjs)
  };
});
