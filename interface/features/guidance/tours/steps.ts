import type { Region } from '#contract/shapes.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import type { WorkspaceMode } from '#core/workspace-mode.svelte.ts';

/** Where the user is and what he may do there, with the facts of the page that starts the tour. */
export type TourContext = {
  region?: Region;
  layoutMode?: WorkspaceMode;
  companyId: string;
  permissions: string[];
  hasPermission: (key: string) => boolean;
  [fact: string]: unknown;
};

type OfContext = string | ((context: TourContext) => string | null | undefined);

export type TourStep = {
  titleKey: PlainMessageKey;
  descKey: PlainMessageKey;
  euTitleKey?: PlainMessageKey;
  euDescKey?: PlainMessageKey;
  /** The page that holds the element, written without region. None: the step stands on any page. */
  page?: OfContext;
  euPage?: OfContext;
  /** A selector of the element that the step points at. */
  target?: OfContext;
  regions?: readonly Region[];
  layouts?: readonly WorkspaceMode[];
  when?: (context: TourContext) => boolean;
};

export type TourDefinition = {
  id: string;
  titleKey: PlainMessageKey;
  isAvailable?: (context: TourContext) => boolean;
  steps: TourStep[] | ((context: TourContext) => TourStep[]);
};

export type ResolvedStep = Omit<TourStep, 'page' | 'target'> & { page?: string; target?: string };

/** Whether a step or a guide is of use in this region and layout. */
export const isMeantFor = (
  { region = 'rs', layoutMode = 'business' }: Pick<TourContext, 'region' | 'layoutMode'>,
  { regions, layouts }: Pick<TourStep, 'regions' | 'layouts'>
) => (regions?.includes(region) ?? true) && (layouts?.includes(layoutMode) ?? true);

/** The steps that apply where the user is, with the keys and pages of his region. */
export function filterTourSteps(
  { isAvailable, steps }: Pick<TourDefinition, 'isAvailable' | 'steps'>,
  context: TourContext
): ResolvedStep[] {
  if (isAvailable?.(context) === false) return [];
  const resolve = (value?: OfContext) => (typeof value === 'function' ? value(context) : value) || undefined;

  return (typeof steps === 'function' ? steps(context) : steps)
    .filter((step) => isMeantFor(context, step) && (step.when?.(context) ?? true))
    .map((step) => (context.region === 'eu' ? inEurope(step) : step))
    .map((step) => ({ ...step, page: resolve(step.page), target: resolve(step.target) }));
}

const inEurope = (step: TourStep): TourStep => ({
  ...step,
  titleKey: step.euTitleKey ?? step.titleKey,
  descKey: step.euDescKey ?? step.descKey,
  page: step.euPage ?? step.page
});
