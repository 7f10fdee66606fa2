import { isRemembered, remember } from '../memory.ts';
import { guideFacts, type GuideFacts, type HelpGuideId } from './guide-facts.ts';

type Discoverable = Pick<GuideFacts, 'discovery'> & { id: HelpGuideId };

const allGuides = Object.entries(guideFacts).map(([id, facts]) => ({ id, ...facts }) as Discoverable);

/** Offers a guide on the page that it is about, once. */
export class Discovery {
  offeredId = $state<HelpGuideId>();
  #timer?: ReturnType<typeof setTimeout>;
  readonly #isHeldBack: () => boolean;

  /** `isHeldBack`: whether the user is busy with something that an offer would disturb. */
  constructor(isHeldBack: () => boolean) {
    this.#isHeldBack = isHeldBack;
  }

  visit(path: string, guides = allGuides) {
    this.stop();
    const guide = guides.find(({ discovery }) => discovery?.prompt.enabled && discovery.prompt.matches(path));
    if (!guide || !this.#mayOffer(guide)) return;
    this.#timer = setTimeout(() => {
      if (!this.#mayOffer(guide)) return;
      this.offeredId = guide.id;
      remember('promptedGuides', guide.id);
    }, guide.discovery?.prompt.delayMs || 1000);
  }

  stop = () => {
    clearTimeout(this.#timer);
    this.offeredId = undefined;
  };

  #mayOffer = ({ id }: Discoverable) => !this.#isHeldBack() && !isRemembered('promptedGuides', id);
}
