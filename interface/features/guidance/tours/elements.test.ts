import { beforeEach, expect, test, vi } from 'vitest';
import { isElementVisible, waitForElement } from './elements.ts';

type Looks = { hidden?: boolean; attributes?: Record<string, string>; style?: object; width?: number };

const element = ({ hidden = false, attributes = {}, style = {}, width = 10 }: Looks, parent?: HTMLElement) =>
  ({
    isConnected: true,
    hidden,
    style,
    parentElement: parent ?? null,
    hasAttribute: (name: string) => name in attributes,
    getAttribute: (name: string) => attributes[name] ?? null,
    getBoundingClientRect: () => ({ width, height: 10 })
  }) as unknown as HTMLElement;

const observers = new Set<{ look: () => void }>();
beforeEach(() => {
  vi.useFakeTimers();
  observers.clear();
  vi.stubGlobal('getComputedStyle', ({ style }: HTMLElement) => Object.assign({ opacity: '' }, style));
  vi.stubGlobal(
    'MutationObserver',
    class {
      readonly look: () => void;
      constructor(look: () => void) {
        this.look = look;
      }
      observe = () => void observers.add(this);
      disconnect = () => void observers.delete(this);
    }
  );
});

test.each<[string, boolean, Looks, Looks?]>([
  ['plain', true, {}],
  ['without a size', false, { width: 0 }],
  ['transparent', false, { style: { opacity: '0.0' } }],
  ['collapsed', false, { style: { visibility: 'collapse' } }],
  ['in a hidden parent', false, {}, { hidden: true }],
  ['in an inert parent', false, {}, { attributes: { inert: '' } }],
  ['in a parent that screen readers skip', false, {}, { attributes: { 'aria-hidden': 'true' } }],
  ['in a parent that they read', true, {}, { attributes: { 'aria-hidden': 'false' } }]
])('an element %s: visible %s', (_promise, visible, looks, parent) => {
  expect(isElementVisible(element(looks, parent && element(parent)))).toBe(visible);
});

/** A page that has the element from a moment on. */
function pageWith(appearsAfter: number) {
  const found = element({});
  const began = Date.now();
  const root = { querySelector: () => (Date.now() - began >= appearsAfter ? found : null) };
  return { found, root: root as unknown as HTMLElement };
}

test('an element is found soon after it appears, and nothing keeps looking', async () => {
  const { found, root } = pageWith(1000);
  const answer = waitForElement('#late', { root });
  await vi.advanceTimersByTimeAsync(1060);
  expect(await answer).toBe(found);
  expect([observers.size, vi.getTimerCount()]).toEqual([0, 0]);
});

test('a change of the page finds it at once', async () => {
  const { found, root } = pageWith(30);
  const answer = waitForElement('#late', { root });
  vi.setSystemTime(Date.now() + 30);
  for (const { look } of observers) look();
  expect(await answer).toBe(found);
});

test.each([
  ['it never comes', 3000, (_controller: AbortController) => {}],
  ['the tour goes on', 0, (controller: AbortController) => controller.abort()]
])('the wait ends with nothing when %s', async (_promise, after, end) => {
  const controller = new AbortController();
  const { root } = pageWith(Infinity);
  const answer = waitForElement('#never', { root, signal: controller.signal });
  end(controller);
  await vi.advanceTimersByTimeAsync(after);
  expect(await answer).toBeNull();
  expect([observers.size, vi.getTimerCount()]).toEqual([0, 0]);
});

test('an ended wait still answers what is there, and watches nothing', async () => {
  const { found, root } = pageWith(0);
  expect(await waitForElement('#there', { root, signal: AbortSignal.abort() })).toBe(found);
  expect(await waitForElement('#x', { root: pageWith(9).root, signal: AbortSignal.abort() })).toBeNull();
  expect(observers.size).toBe(0);
});
