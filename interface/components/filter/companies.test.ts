import { expect, test } from 'vitest';
import { listCompanies } from './companies.ts';

test('rows of one name are one company, with the first numbers found', () => {
  const rows = [
    { client_firm_name: 'Vršac Metal' },
    { client_firm_name: ' VRŠAC METAL ', client_pib: '100948573' },
    { client_firm_name: 'vršac metal', client_pib: '999999999', client_mb: '08247316' },
    { client_firm_name: '', client_pib: '111111111' },
    { client_firm_name: null }
  ];
  expect(listCompanies(rows)).toEqual([{ name: 'Vršac Metal', pib: '100948573', mb: '08247316', count: 3 }]);
  expect(listCompanies(undefined)).toEqual([]);
});

test('companies stand in the order of the Serbian alphabet', () => {
  const names = ['Žito', 'Zlatar', 'Šumadija', 'Stara', 'Ćuprija', 'Čačak', 'Cvet', 'Đurić', 'Drvo', 'Džep'];
  const sorted = listCompanies(names.map((client_firm_name) => ({ client_firm_name })));
  expect(sorted.map((company) => company.name)).toEqual([
    'Cvet',
    'Čačak',
    'Ćuprija',
    'Drvo',
    'Džep',
    'Đurić',
    'Stara',
    'Šumadija',
    'Zlatar',
    'Žito'
  ]);
});
