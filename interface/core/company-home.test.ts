import { expect, test } from 'vitest';
import { companyHomeRoute } from './company-home.ts';

const assetAssurance = { _companyId: 7, modules: { asset_assurance: true } };

test.each([
  ['asset assurance where the module is on', assetAssurance, 'owner', 'business', '/company/asset-assurance'],
  ['asset assurance in documents mode too', assetAssurance, 'owner', 'documents', '/company/asset-assurance'],
  ['its own page for an accountant’s client', assetAssurance, 'accountant_client', 'business', '/company/7'],
  [
    'the drive for that client in documents mode',
    assetAssurance,
    'accountant_client',
    'documents',
    '/company/drive'
  ],
  [
    'its own page while the modules are still the previous company’s',
    { ...assetAssurance, _companyId: 6 },
    'owner',
    'business',
    '/company/7'
  ],
  ['its own page before the modules are known', null, 'owner', 'business', '/company/7']
] as const)('a company opens on %s', (_page, snapshot, companyType, section, route) => {
  expect(companyHomeRoute('7', snapshot, companyType, section)).toBe(route);
});
