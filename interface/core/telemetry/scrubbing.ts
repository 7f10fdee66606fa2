import type { EventProperties } from './limits.ts';

const addresses = ['screen_name', 'previous_screen', 'endpoint'];

/** What leaves the page names no person and no record. */
export function scrubProperties(properties: EventProperties) {
  return Object.fromEntries(Object.entries(properties).map(([name, value]) => [name, scrub(name, value)]));
}

function scrub(name: string, value: unknown) {
  if (addresses.includes(name)) return routeTemplate(String(value ?? ''));
  if (value === null || typeof value === 'boolean' || typeof value === 'number') return value;
  if (name === 'feedback_comment') return hidePersonalData(String(value)).trim().slice(0, 500);
  return String(value).slice(0, 120);
}

export function hidePersonalData(text: string) {
  return text
    .replace(/[^\s@]+@[^\s@]+/g, '[email]')
    .replace(/\+?\d[\d\s()[\]./-]{7,}\d/g, '[telefon]')
    .replace(/[\w-]{32,}/g, '[osetljiv podatak]');
}

/** An address with its ids replaced, so that all companies' visits to one page count as one page. */
export function routeTemplate(path: string): string {
  const address = (path.split('?')[0] ?? '').replace(/\/+$/, '') || '/';
  return address
    .replace(/\/invite\/[^/]+/i, '/invite/:token')
    .replace(/\/evidence\/[^/]+/i, '/evidence/:token')
    .replace(/\/[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}(?=\/|$)/gi, '/:uuid')
    .replace(/\/[\w-]{24,}(?=\/|$)/g, '/:token')
    .replace(/\/\d{4}(?=\/|$)/g, '/:year')
    .replace(/\/\d+(?=\/|$)/g, '/:id');
}
