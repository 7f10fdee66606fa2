/** As many grey bars as were asked for, within what a page can take. */
export const skeletonRows = (rows: unknown) => Math.min(8, Math.max(1, Math.trunc(Number(rows)) || 3));
