import { remember } from '../memory.ts';
import type { HelpGuideId } from './guide-facts.ts';

/** Whether the help library is open, and what it shows. */
class HelpLibraryStore {
  open = $state(false);
  query = $state('');
  /** None: all groups. */
  groupId = $state<string>();
  /** The open guide; none: the list. */
  guideId = $state<HelpGuideId>();
  /** The guide was opened for its video, which then starts by itself. */
  startsVideo = $state(false);

  show(guideId?: HelpGuideId, { startsVideo = false } = {}) {
    this.query = '';
    this.groupId = undefined;
    this.openGuide(guideId, startsVideo);
    this.open = true;
  }

  openGuide(guideId: HelpGuideId | undefined, startsVideo = false) {
    this.guideId = guideId;
    this.startsVideo = startsVideo;
    // A guide that was found needn't offer itself any more.
    if (guideId) remember('promptedGuides', guideId);
  }

  search(query: string) {
    this.query = query;
    this.openGuide(undefined);
  }

  chooseGroup(groupId?: string) {
    this.groupId = groupId;
    this.openGuide(undefined);
  }
}

export const helpLibraryStore = new HelpLibraryStore();
