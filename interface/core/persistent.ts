import { toastStore } from './toasts.svelte.ts';

/** A connection that fails for a moment must not cost the user a part of the page until he loads it anew. */
export const persistent =
  <Loaded>(load: () => Promise<Loaded>) =>
  async (): Promise<Loaded> => {
    for (;;) {
      try {
        return await load();
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 3000));
      }
    }
  };

/** The same for what the user has just asked for: he hears why it doesn't open, until it does. */
export const askedFor =
  <Loaded>(load: () => Promise<Loaded>) =>
  async (): Promise<Loaded> => {
    let isTold = false;
    const loaded = await persistent(async () => {
      try {
        return await load();
      } catch (error) {
        if (!isTold) toastStore.error('errors.opensOnceConnected');
        isTold = true;
        throw error;
      }
    })();
    if (isTold) toastStore.withdraw(['errors.opensOnceConnected']);
    return loaded;
  };
