import { expect, test } from 'vitest';
import { inLineOf, Places, workFor } from './places.ts';

/** Work that ends when the test says so, by the name of who has ordered it. */
function crowd(places: Places) {
  const begun: string[] = [];
  const ends = new Map<string, () => void>();
  const begin = (name: string) =>
    places.take(() => {
      begun.push(name);
      return new Promise<void>((resolve) => ends.set(name, resolve));
    });
  const order = (name: string, holder: string, line = holder) =>
    inLineOf({ line, holder }, () => begin(name));
  const end = async (name: string) => {
    ends.get(name)!();
    await new Promise(setImmediate);
  };
  return { begun, begin, order, end };
}

test('whoever asks for much leaves a place to others, who take turns with him', async () => {
  const { begun, order, end } = crowd(new Places(4));
  for (const name of ['a1', 'a2', 'a3', 'a4', 'a5', 'a6']) void order(name, 'Sava', 'Ana');
  for (const name of ['m1', 'm2']) void order(name, 'Sava', 'Milica');
  await new Promise(setImmediate);
  expect(begun).toEqual(['a1', 'a2', 'a3']);
  for (const name of ['s1', 's2']) void order(name, 'a stranger');
  await new Promise(setImmediate);
  expect(begun.splice(0)).toEqual(['a1', 'a2', 'a3', 's1']);
  for (const name of ['a1', 'a2', 's1', 'a3']) await end(name);
  expect(begun).toEqual(['a4', 'm1', 's2', 'a5']);
});

test('whoever has several companies leaves a place to others, too', async () => {
  const { begun, order } = crowd(new Places(2));
  void order('a1', 'Sava', 'Ana');
  void order('a2', 'Drava', 'Ana');
  void order('s1', 'a stranger');
  await new Promise(setImmediate);
  expect(begun).toEqual(['a1', 's1']);
});

test('whoever visits a company’s link waits with its people, and not with all who have no company', async () => {
  const { begun, begin, order } = crowd(new Places(2));
  for (const name of ['f1', 'f2', 'f3']) void order(name, 'strangers', name);
  inLineOf({ line: 'a visitor', holder: 'strangers' }, () => {
    workFor('Sava');
    void begin('v1');
  });
  await new Promise(setImmediate);
  expect(begun).toEqual(['f1', 'v1']);
});

test('what fails makes room', async () => {
  const places = new Places(2);
  const fail = () => places.take(() => Promise.reject(new Error('failed')));
  for (let time = 0; time < 3; time++) await expect(fail()).rejects.toThrow('failed');
  expect(await places.take(() => Promise.resolve('done'))).toBe('done');
});
