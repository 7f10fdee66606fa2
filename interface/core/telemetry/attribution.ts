/** The hosted application's public origins, separated by commas; elsewhere a page's address stays private. */
const publicOrigins: string = import.meta.env.VITE_PUBLIC_ORIGINS ?? '';

type CookieChoice = { categories?: unknown; services?: { analytics?: unknown } };

/** Tells a new account which page, and with consent which campaign, brought it here. */
export function buildAttributionPayload(pageAddress: string, cookieText: string): string {
  const page = URL.parse(pageAddress);
  if (!page) return '';
  const isPublic = page.protocol === 'https:' && publicOrigins.split(',').includes(page.origin);
  if (!isPublic) return encode({ event_source_url: '' });

  const event_source_url = page.origin + page.pathname;
  if (!isCampaignAllowed(readCookie(cookieText, 'cc_cookie')))
    return encode({ event_source_url, consent: false });
  const [fbp, fbc] = ['_fbp', '_fbc'].map((name) => readCookie(cookieText, name).slice(0, 600));
  return encode({ event_source_url, consent: true, fbp, fbc });
}

function isCampaignAllowed(cookie: string) {
  try {
    const { categories, services } = JSON.parse(decodeURIComponent(cookie)) as CookieChoice;
    const allowed = Array.isArray(categories) ? categories : [];
    const analytics = services?.analytics;
    return (
      allowed.includes('ads') &&
      allowed.includes('analytics') &&
      (analytics === undefined || (Array.isArray(analytics) && analytics.includes('fb')))
    );
  } catch {
    return false;
  }
}

function readCookie(cookieText: string, name: string) {
  const cookie = cookieText.split('; ').find((pair) => pair.startsWith(`${name}=`));
  return cookie?.slice(name.length + 1) ?? '';
}

const encode = (payload: object) => encodeURIComponent(JSON.stringify(payload));
