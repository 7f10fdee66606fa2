import { expect, test } from 'vitest';
import { Conditions } from './conditions.ts';

test('what a reader leaves open narrows nothing, and each word must be found', () => {
  const found = new Conditions({ companyId: 'c1' })
    .add('company_id = :companyId')
    .add('state = ?', undefined)
    .add('is_open = 1', false)
    .add('(city = ? OR country = ?)', 'Bor')
    .add('is_new', true)
    .addWords(' Šrafovi  M8 ')
    .addText('5%', ['path', 'details']);
  expect(found.sql).toBe(
    'company_id = :companyId AND (city = :value1 OR country = :value1) AND is_new ' +
      'AND instr(search_text, :value3) > 0 AND instr(search_text, :value4) > 0 ' +
      "AND (path LIKE :value5 ESCAPE '\\' OR details LIKE :value5 ESCAPE '\\')"
  );
  expect(found.values).toEqual({
    companyId: 'c1',
    value1: 'Bor',
    value3: 'srafovi',
    value4: 'm8',
    value5: '%5\\%%'
  });
  expect(new Conditions().sql).toBe('TRUE');
});
