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

  /** After each change of page: the tour goes on where its step stands, and ends where the user went elsewhere. */
  arrive = () => {
    if (!this.isRunning) return;
    if (this.#isHere) void this.#point();
    else this.skip();
  };

  get #step() {
    return this.steps[this.current - 1]!;
  }

  get #isHere() {
    const { page } = this.#step;
    return !page || regionPath(page) === location.pathname;
  }

  async #show(number: number) {
    this.current = number;
    if (this.#isHere) return this.#point();
    this.#way?.abort();
    this.shown = undefined;
    // It goes on when the user arrives: he may have to decide first about what he hasn't saved.
    await navigateTo(regionPath(this.#step.page!));
  }

  async #point() {
    this.#way?.abort();
    const { signal } = (this.#way = new AbortController());
    const step = this.#step;
    if (step.target) {
      // From one element to the next of the same page the card moves without a gap.
      if (!findTarget(document, step.target)) this.shown = undefined;
      const element = await waitForElement(step.target, { signal });
      if (signal.aborted) return;
      if (element) {
        if (!isElementVisible(element)) unfold(element);
        element.scrollIntoView({ block: 'nearest' });
      }
    }
    this.shown = step;
  }
}

export const productTour = new ProductTour();
