import { errorDetailText } from './diagnostics.ts';
import { isCancelled } from './failures.ts';
import { AnalyticsClient, isAnalyticsConfigured } from './telemetry/analytics-client.ts';
import { telemetryConsent } from './telemetry/consent.svelte.ts';
import { followSession } from './telemetry/follow-session.svelte.ts';
import { allowTelemetryEvent, type EventProperties } from './telemetry/limits.ts';
import { hidePersonalData, routeTemplate, scrubProperties } from './telemetry/scrubbing.ts';

const client = new AnalyticsClient();
let isStarted = false;

export function startTelemetry() {
  if (isStarted) return;
  isStarted = true;
  if (!isAnalyticsConfigured) {
    console.info('Telemetry is off: this deployment has no analytics project.');
    return;
  }
  followSession(client);
  addEventListener('error', ({ error }) => reportClientError(error, { source: 'window' }));
  addEventListener('unhandledrejection', ({ reason }) => reportClientError(reason, { source: 'promise' }));
  document.addEventListener('securitypolicyviolation', reportViolation);
  trackEvent('app_opened');
}

/** Counts something the user did, where he allows it. Never fails its caller. */
export function trackEvent(name: string, properties: EventProperties = {}) {
  if (!telemetryConsent.isEnabled() || !allowTelemetryEvent(name, properties)) return;
  client.capture(name, scrubProperties(properties));
}

/** Tells the developers of a failure in the page's own code. */
export function reportClientError(error: unknown, place: { source: string; component?: string }) {
  if (isCancelled(error)) return;
  trackEvent('client_error', {
    source: place.source,
    component: place.component ?? '',
    error_type: error instanceof Error ? error.name : typeof error,
    message: hidePersonalData(errorDetailText(error)),
    screen_name: routeTemplate(location.pathname)
  });
}

function reportViolation(violation: SecurityPolicyViolationEvent) {
  const { blockedURI, sourceFile, effectiveDirective, violatedDirective, lineNumber } = violation;
  const isWord = ['inline', 'eval', 'self'].includes(blockedURI);
  trackEvent('csp_violation', {
    violated_directive: effectiveDirective || violatedDirective || 'unknown',
    blocked_uri_host: isWord ? blockedURI : URL.parse(blockedURI)?.host || 'unknown',
    source_file: URL.parse(sourceFile)?.pathname ?? '',
    line_number: typeof lineNumber === 'number' ? lineNumber : null
  });
}
