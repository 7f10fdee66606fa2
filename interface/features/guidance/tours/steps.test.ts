import { expect, test } from 'vitest';
import { filterTourSteps, type TourContext, type TourDefinition, type TourStep } from './steps.ts';

const texts = { titleKey: 'tour.exchange.title', descKey: 'tour.exchange.sync.text' } as const;
const context = (facts: Partial<TourContext> = {}): TourContext => ({
  companyId: '',
  permissions: [],
  hasPermission: () => false,
  ...facts
});
const targets = (steps: TourStep[], facts?: Partial<TourContext>) =>
  filterTourSteps({ steps }, context(facts)).map(({ target }) => target);

const steps: TourStep[] = [
  { ...texts, target: 'everywhere' },
  { ...texts, target: 'europe', regions: ['eu'] },
  { ...texts, target: 'serbia', regions: ['rs'] },
  { ...texts, target: 'documents', layouts: ['documents'] },
  { ...texts, target: 'business', layouts: ['business'] },
  { ...texts, target: 'without key', when: ({ sefConfigured }) => sefConfigured === false }
];

test.each<[string, Partial<TourContext>, string[]]>([
  ['Serbia and business where nothing is known', {}, ['everywhere', 'serbia', 'business']],
  [
    'region and layout of the user',
    { region: 'eu', layoutMode: 'documents' },
    ['everywhere', 'europe', 'documents']
  ],
  [
    'facts of the starting page',
    { sefConfigured: false },
    ['everywhere', 'serbia', 'business', 'without key']
  ]
])('a tour keeps the steps for: %s', (_promise, facts, kept) => {
  expect(targets(steps, facts)).toEqual(kept);
  const tour: TourDefinition = { id: '', titleKey: texts.titleKey, steps: () => steps };
  expect(filterTourSteps(tour, context(facts))).toHaveLength(kept.length);
  expect(filterTourSteps({ ...tour, isAvailable: () => false }, context(facts))).toEqual([]);
});

test('a step has the page and words of its region, and none where the context gives none', () => {
  const step: TourStep = {
    ...texts,
    euDescKey: 'tour.exchange.key.text',
    page: '/company/domace/invoices',
    euPage: ({ companyId }) => companyId && `/company/${companyId}`,
    target: () => null
  };
  const resolved = (facts: Partial<TourContext>) => filterTourSteps({ steps: [step] }, context(facts))[0];
  expect(resolved({ region: 'rs' })).toMatchObject({ ...texts, page: '/company/domace/invoices' });
  expect(resolved({ region: 'eu', companyId: '12' })).toMatchObject({
    titleKey: texts.titleKey,
    descKey: 'tour.exchange.key.text',
    page: '/company/12'
  });
  expect(resolved({ region: 'eu' })).toMatchObject({ page: undefined, target: undefined });
});
