import { readPersistedKey } from '#platform/persisted-keys.ts';

/** Something of the active company that is loaded once. Whoever asks while it loads shares the request. */
export class CompanyRecord<Value> {
  readonly #fetch: (companyId: string) => Promise<Value>;
  readonly #failure: string;
  #known = $state.raw<{ companyId: string; value: Value } | null>(null);
  #load: { companyId: string; answer: Promise<Value | null> } | null = null;

  constructor(fetch: (companyId: string) => Promise<Value>, failure: string) {
    this.#fetch = fetch;
    this.#failure = failure;
  }

  /** What is known by now, for templates: reading it starts the load that is missing. */
  get current(): Value | null {
    const companyId = readPersistedKey('company_id');
    if (companyId && this.#load?.companyId !== companyId) void this.get();
    return this.#known?.companyId === companyId ? this.#known.value : null;
  }

  /** Answers null without a company and after a failure; the next call then tries again. */
  get(force = false): Promise<Value | null> {
    const companyId = readPersistedKey('company_id');
    if (!companyId) return Promise.resolve(null);
    if (!force && this.#load?.companyId === companyId) return this.#load.answer;

    const answer = this.#fetch(companyId).then(
      (value) => {
        // A late answer must not give the next company this one's name and tax number.
        if (this.#load === load) this.#known = { companyId, value };
        return value;
      },
      (error: unknown) => {
        console.error(this.#failure, error);
        if (this.#load === load) this.#load = null;
        return null;
      }
    );
    const load = { companyId, answer };
    this.#load = load;
    return answer;
  }

  forget() {
    this.#load = null;
    this.#known = null;
  }
}
