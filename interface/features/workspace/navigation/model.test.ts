import { describe, expect, test } from 'vitest';
import {
  applySavedOrder,
  buildNavigationSections,
  findCurrentEntry,
  isNavItemVisible,
  navItemLabel,
  settingsRouteFor,
  type NavItem
} from './model.ts';
import { navigationRegistry } from './registry.ts';

const entries = ['a', 'b', 'c'].map((key) => ({ key }));

test.each([
  ['keeps the usual order without a saved one', undefined, 'abc'],
  ['leaves unknown entries beside their neighbour', ['b', 'a'], 'bca'],
  ['puts a new first entry to the front', ['c', 'b', 'gone', 'c'], 'acb']
])('%s', (_promise, saved, expected) => {
  const keys = applySavedOrder(entries, saved).map(({ key }) => key);
  expect(keys.join('')).toBe(expected);
});

describe('an entry', () => {
  const guarded: NavItem = { key: 'mail', permission: 'email-access' };
  const modular: NavItem = { key: 'sync', module: ['invoicing', 'despatch'] };

  test.each([
    ['needs its permission', guarded, { permissionState: [] }, false],
    ['shows to who may do everything', guarded, { permissionState: ['*'] }, true],
    [
      "ignores another company's rights",
      guarded,
      { permissionState: { company_id: 7, permissions: [] }, companyId: 8 },
      true
    ],
    ['needs all of its modules', modular, { modules: { invoicing: true } }, false],
    ['shows until the modules are known', modular, { modules: null }, true],
    [
      'shows support staff what was opened to them',
      { key: 'partners', href: '/company/partners', family: 'partners' },
      { permissionState: ['*'], families: ['frame:read', 'partners:read'] },
      true
    ],
    [
      'hides from support staff what belongs to no family',
      { key: 'calendar', href: '/company/calendar' },
      { permissionState: ['*'], families: ['frame:read'] },
      false
    ],
    ['is not for accountants', { key: 'notes', membersOnly: true }, { isAccountant: true }, false],
    [
      'hides where it would lead to the drive',
      { key: 'sales', href: '/company/domace/invoices' },
      { isDocumentsMode: true, companyId: 7 },
      false
    ],
    [
      'stays where documents are worked with',
      { key: 'drive', href: '/company/drive' },
      { isDocumentsMode: true },
      true
    ],
    ['stays in its region', { key: 'sef', regions: ['rs'] }, { region: 'eu' }, false]
  ] as const)('%s', (_promise, entry, context, expected) => {
    expect(isNavItemVisible(entry as NavItem, context as never)).toBe(expected);
  });
});

test('a section without visible entries never shows', () => {
  const registry: NavItem[] = [
    { key: 'mail', items: [{ key: 'inbox', permission: 'email-access' }, { key: 'old' }] },
    { key: 'work', items: [{ key: 'home', labelKeyByRegion: { eu: 'nav.eu' }, labelKey: 'nav.home' }] }
  ];
  const sections = buildNavigationSections(
    registry,
    { hidden: ['old'] },
    { region: 'eu', permissionState: [] }
  );
  expect(sections.map(({ key }) => key)).toEqual(['work']);
  expect(sections[0]?.items[0]?.labelKey).toBe('nav.eu');
});

test('a label falls back from several keys to one, and to its own words', () => {
  const translate = (key: string) => ({ 'nav.a': 'A', 'nav.b': 'B' })[key] ?? key;
  const label = (entry: Partial<NavItem>) => navItemLabel({ key: 'x', label: 'X', ...entry }, translate);
  expect(label({ labelKeys: ['nav.a', 'nav.b'] })).toBe('A · B');
  expect(label({ labelKeys: ['nav.a', 'nav.missing'], labelKey: 'nav.b' })).toBe('B');
  expect(label({ labelKey: 'nav.missing' })).toBe('X');
});

test.each([
  ['/company/settings?tab=automation&subtab=x', '/company/workflows'],
  ['/company/settings?tab=access&subtab=users', '/company/settings?tab=access&subtab=users'],
  ['/company/invoices/add/foreign?kind=proforma', '/company/invoices/add/foreign?kind=proforma'],
  ['/company/drive?driveNode=1', '/company/drive']
])('%s belongs to %s', (address, expected) => {
  const { pathname, searchParams } = new URL(address, 'http://velmora');
  expect(settingsRouteFor(pathname, searchParams)).toBe(expected);
});

test.each([
  ['/company', 'home'],
  ['/company/domace/invoices', 'domestic'],
  ['/company/invoices/edit/7', 'domestic'],
  ['/company/invoices/add/foreign', 'foreign'],
  ['/company/invoices/add/foreign?kind=proforma', 'foreign'],
  ['/company/drive', undefined]
])('%s marks the entry %s', (href, expected) => {
  const items: NavItem[] = [
    { key: 'home', href: '/company' },
    { key: 'domestic', href: '/company/domace/invoices', contains: ['/company/invoices'] },
    { key: 'foreign', href: '/company/strane/invoices', contains: ['/company/invoices/add/foreign'] }
  ];
  expect(findCurrentEntry([{ key: 'invoicing', items }], href)?.key).toBe(expected);
});

test('a company without invoicing keeps its partners, and loses what is written to them', () => {
  const sections = buildNavigationSections(navigationRegistry, {}, { modules: { invoicing: false } });
  const keys = sections.flatMap(({ items }) => items.map(({ key }) => key));
  expect(keys).toContain('partners');
  expect(keys.filter((key) => key.includes('invoice'))).toEqual([]);
});

test('a group shows with the children that are there, and one of them is the current page', () => {
  const office: NavItem = {
    key: 'office',
    children: [
      { key: 'mail', href: '/company/email', module: 'inventory' },
      { key: 'letters', href: '/company/letters' }
    ]
  };
  const registry = [{ key: 'all', items: [office, { key: 'gone', children: [office.children![0]!] }] }];
  const sections = buildNavigationSections(registry, {}, { modules: {} });
  expect(sections[0]?.items.map(({ key, children }) => [key, children?.map((child) => child.key)])).toEqual([
    ['office', ['letters']]
  ]);
  expect(findCurrentEntry(sections, '/company/letters/7')?.key).toBe('letters');
});
