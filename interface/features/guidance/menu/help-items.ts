import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { helpLibraryStore } from '../library/store.svelte.ts';
import { productTour } from '../tours/product-tour.svelte.ts';

export type HelpItem = { label: PlainMessageKey; icon: IconName; open: () => void };

/** What helps on every page. */
export const helpItems: HelpItem[] = [
  { label: 'help.guides', icon: 'lucide:book-open', open: () => helpLibraryStore.show() },
  { label: 'tour.launcher.title', icon: 'lucide:route', open: () => void (productTour.isChoosing = true) }
];
