import { defineParams } from '@sveltejs/kit/params';

export const params = defineParams({
  /** The first part of every company address. */
  region: (value) => (value === 'rs' || value === 'eu' ? value : undefined)
});
