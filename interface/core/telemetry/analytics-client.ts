type Properties = Record<string, unknown>;

const projectKey: string = import.meta.env.VITE_ANALYTICS_KEY ?? '';
const host: string = import.meta.env.VITE_ANALYTICS_HOST ?? '';

/** Without a project key and a host nothing is ever sent, whatever the user allows. */
export const isAnalyticsConfigured = Boolean(projectKey && host);
/** The deployment wants analytics, and nobody has given it the key yet. */
export const lacksAnalyticsKey = Boolean(host && !projectKey);

/** Speaks to the deployment's analytics service in the form that such services commonly take. */
export class AnalyticsClient {
  #distinctId: string = crypto.randomUUID();
  #groups: Record<string, string> = {};

  capture(event: string, properties: Properties = {}) {
    const body = JSON.stringify({
      api_key: projectKey,
      batch: [
        {
          event,
          timestamp: new Date().toISOString(),
          properties: { ...properties, distinct_id: this.#distinctId, $groups: this.#groups }
        }
      ]
    });
    // "keepalive" lets an event leave even while the page closes. A lost one is no loss to the user.
    fetch(`${host}/batch/`, { method: 'POST', body, keepalive: true }).catch(() => {});
  }

  identify(distinctId: string, person: Properties) {
    this.#distinctId = distinctId;
    this.capture('$identify', { $set: person });
  }

  group(type: string, key: string, properties: Properties) {
    this.#groups = { ...this.#groups, [type]: key };
    this.capture('$groupidentify', { $group_type: type, $group_key: key, $group_set: properties });
  }

  /** From now on a stranger: nothing connects the next events with the user who signed out. */
  reset() {
    this.#distinctId = crypto.randomUUID();
    this.#groups = {};
  }
}
