import { expect, test } from 'vitest';
import { indentXml } from './indent-xml.ts';

test('each element stands on a line of its own, under the one that holds it', () => {
  const xml = '<?xml version="1.0"?>\n<Invoice><ID>5\n6</ID><Party><Name/></Party>\n</Invoice>';
  expect(indentXml(xml).split('\n')).toEqual([
    '<?xml version="1.0"?>',
    '<Invoice>',
    '  <ID>5',
    '6</ID>',
    '  <Party>',
    '    <Name/>',
    '  </Party>',
    '</Invoice>'
  ]);
});
