import { remember } from '../memory.ts';
import { helpGroups, helpGuides, type HelpGuideId } from './guides.ts';
import { searchHelpArticles } from './search.ts';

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

  readonly found = $derived(helpGuides().filter((guide) => searchHelpArticles(guide, this.query)));
  readonly listed = $derived(
    this.groupId ? this.found.filter(({ groupId }) => groupId === this.groupId) : this.found
  );
  /** Groups without a listed guide are left out. */
  readonly groups = $derived(
    helpGroups()
      .map((group) => ({ ...group, guides: this.listed.filter(({ groupId }) => groupId === group.id) }))
      .filter(({ guides }) => guides.length > 0)
  );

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
