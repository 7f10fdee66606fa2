/** Settles when what has changed on the page is drawn, so that what only completes the page doesn't hold it up. */
export const drawn = () =>
  new Promise<void>((resolve) => {
    // A hidden page isn't drawn.
    if (document.hidden) resolve();
    else requestAnimationFrame(() => setTimeout(resolve));
  });
