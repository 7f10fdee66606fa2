/** One measured promise of the system. */
export type Figure = { name: string; value: string; limit: string; ok: boolean };
