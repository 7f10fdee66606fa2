import { defineParams } from '@sveltejs/kit/params';

export const params = defineParams({
  /** The first part of every company address. */
  region: (value) => (value === 'rs' || value === 'eu' ? value : undefined),
  /** Tells a company's home from a mistyped page: ids have digits, the names of pages don't. */
  company: (value) => (/\d/.test(value) ? value : undefined),
  /** What the company has issued, or its partners. */
  direction: (value) => (value === 'OUT' || value === 'IN' ? value : undefined),
  year: (value) => (/^(19|20|21)\d\d$/.test(value) ? Number(value) : undefined)
});
