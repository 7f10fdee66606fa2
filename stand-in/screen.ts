type Display = { size: { width: number; height: number }; scaleFactor: number };

let primaryDisplay: Display | undefined;

export const screen = {
  getPrimaryDisplay(): Display {
    if (!primaryDisplay) throw new Error('No window has been shown yet');
    return primaryDisplay;
  }
};

/** Only a page can see the screen that its window is on. */
export function noteDisplay({ width, height, scaleFactor }: Display['size'] & { scaleFactor: number }): void {
  primaryDisplay = { size: { width, height }, scaleFactor };
}
