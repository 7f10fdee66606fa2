import type { AnalyticsClient } from './analytics-client.ts';

type Fields = Record<string, unknown>;
type Company = { id: string | null; access: Fields | null };

/** Tells the analytics service who works for which company, and only when that has changed. */
export class TelemetryIdentity {
  readonly #client: Pick<AnalyticsClient, 'identify' | 'group' | 'reset'>;
  #sentPerson = '';
  #sentCompany = '';

  constructor(client: Pick<AnalyticsClient, 'identify' | 'group' | 'reset'>) {
    this.#client = client;
  }

  /** `token` is what the access token says of its bearer. */
  apply(token: Fields, company: Company) {
    const person = describePerson(token);
    const distinctId = person.user_id || person.email || person.username;
    if (!distinctId) {
      if (this.#sentPerson) this.#client.reset();
      this.#sentPerson = this.#sentCompany = '';
      return;
    }
    if (this.#sentPerson !== JSON.stringify(person)) {
      this.#sentPerson = JSON.stringify(person);
      this.#client.identify(`user:${distinctId}`, person);
    }

    const group = describeCompany(company);
    if (group.company_id && this.#sentCompany !== JSON.stringify(group)) {
      this.#sentCompany = JSON.stringify(group);
      this.#client.group('company', group.company_id, group);
    }
  }
}

function describePerson(token: Fields) {
  const username = first(token, 'username', 'user_name');
  return {
    user_id: first(token, 'id', 'user_id', 'sub'),
    username,
    email: first(token, 'email') || (/^\S+@\S+\.\S+$/.test(username) ? username : ''),
    name: first(token, 'name', 'full_name', 'display_name'),
    role: first(token, 'type', 'role')
  };
}

function describeCompany({ id, access }: Company) {
  const company_name = first(access, 'company_name', 'name');
  return {
    company_id: first(access, 'company_id', 'id') || (id ?? ''),
    name: company_name,
    company_name,
    company_type: first(access, 'company_type', 'type')
  };
}

function first(fields: Fields | null, ...names: string[]) {
  const value = names
    .map((name) => fields?.[name])
    .find((candidate) => candidate != null && candidate !== '');
  return String(value ?? '');
}
