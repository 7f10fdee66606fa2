import { isAnalyticsConfigured } from './analytics-client.ts';

const storageKey = 'velmora:analytics-consent';

/** The user's own choice; without one nothing leaves the page. */
class TelemetryConsent {
  isGiven = $state(readChoice());

  isEnabled() {
    return isAnalyticsConfigured && this.isGiven;
  }

  choose(isGiven: boolean) {
    this.isGiven = isGiven;
    try {
      localStorage.setItem(storageKey, isGiven ? 'yes' : 'no');
    } catch {
      // Forbidden storage: the choice holds until the page is closed.
    }
  }
}

export const telemetryConsent = new TelemetryConsent();

function readChoice() {
  try {
    return localStorage.getItem(storageKey) === 'yes';
  } catch {
    return false;
  }
}
