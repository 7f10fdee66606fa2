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
