import { expect, test } from 'vitest';
import { foldText } from './search-text.ts';

test.each([
  [['Đorđe', 'DJORDJE', 'Ђорђе', ' dorde'], 'dorde'],
  [['Ćuprija  Staklo', 'cuprija staklo', 'ЋУПРИЈА СТАКЛО'], 'cuprija staklo'],
  [['Žito i so', 'Žito\0i so\0'], 'zito i so']
])('%s are found alike', (texts, folded) => {
  expect(texts.map(foldText)).toEqual(texts.map(() => folded));
});
