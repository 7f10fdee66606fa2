import { regionPath } from '#core/addresses.ts';
import { navigateTo } from '#core/navigation.ts';
import { remember } from '../memory.ts';
import { findTarget, isElementVisible, unfold, waitForElement } from './elements.ts';
import { stepsOfTour } from './offered-tours.ts';
import type { ResolvedStep } from './steps.ts';

/** The tour that the user is taken on; one at a time, across all pages. */
class ProductTour {
  steps = $state.raw<ResolvedStep[]>([]);
  /** Counted from 1; 0 while no tour runs. */
  current = $state(0);
  /** The current step once its page is open and its element was looked for. */
  shown = $state.raw<ResolvedStep>();

  /** The user is looking for a tour to take. */
  isChoosing = $state(false);

  #id = '';
  #way?: AbortController;

  get isRunning() {
    return this.current > 0;
  }

  async start(id: string, facts?: Record<string, unknown>) {
    this.skip();
    this.isChoosing = false;
    const steps = stepsOfTour(id, facts);
    if (steps.length === 0) return;
    remember('startedTours', id);
    this.#id = id;
    this.steps = steps;
    await this.#show(1);
  }

  next = async () => {
    if (this.current < this.steps.length) return this.#show(this.current + 1);
    remember('finishedTours', this.#id);
    this.skip();
  };

  previous = async () => {
    if (this.current > 1) await this.#show(this.current - 1);
  };

  /** Leaves the tour where it is. */
  skip = () => {
    this.#way?.abort();
    this.steps = [];
    this.current = 0;
    this.shown = undefined;
  };

  async #show(number: number) {
    const step = this.steps[number - 1]!;
    const { page, target } = step;
    this.#way?.abort();
    const { signal } = (this.#way = new AbortController());
    this.current = number;

    const path = page && regionPath(page);
    const isElsewhere = path !== undefined && path !== location.pathname;
    // From one element to the next of the same page the card moves without a gap.
    if (isElsewhere || (target && !findTarget(document, target))) this.shown = undefined;
    if (isElsewhere) await navigateTo(path);
    if (target && !signal.aborted) {
      const element = await waitForElement(target, { signal });
      if (element && !signal.aborted) {
        if (!isElementVisible(element)) unfold(element);
        element.scrollIntoView({ block: 'nearest' });
      }
    }
    if (!signal.aborted) this.shown = step;
  }
}

export const productTour = new ProductTour();
