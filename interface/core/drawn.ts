/** What has arrived meanwhile is drawn first. Some browsers can't say when they have nothing to do. */
const whenIdle = (resume: () => void) =>
  'requestIdleCallback' in globalThis ? requestIdleCallback(resume, { timeout: 300 }) : setTimeout(resume);

/** Settles when what has changed on the page is drawn, so that what only completes the page doesn't hold it up. */
export const drawn = () =>
  new Promise<void>((resolve) => {
    // A hidden page isn't drawn.
    if (document.hidden) resolve();
    else requestAnimationFrame(() => whenIdle(resolve));
  });
