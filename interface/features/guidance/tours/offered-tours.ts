import { regionPath } from '#core/addresses.ts';
import { isRemembered } from '../memory.ts';
import { tours } from './catalogue.ts';
import { tourContext } from './context.ts';
import { filterTourSteps } from './steps.ts';

/** The steps of a tour that apply now; none: there is nothing to take the user through. */
export function stepsOfTour(id: string, facts?: Record<string, unknown>) {
  const tour = tours.find((known) => known.id === id);
  return tour ? filterTourSteps(tour, tourContext(facts)) : [];
}

/** The tours that apply where the user is. One that visits the open page is suggested, an untried one is new. */
export function offeredTours() {
  return tours.flatMap(({ id, titleKey }) => {
    const steps = stepsOfTour(id);
    if (steps.length === 0) return [];
    const isHere = steps.some(({ page }) => page && regionPath(page) === location.pathname);
    const isNew = !isRemembered('startedTours', id);
    const badge = isHere ? ('suggested' as const) : isNew ? ('new' as const) : undefined;
    return { id, titleKey, badge, isFinished: isRemembered('finishedTours', id) };
  });
}
