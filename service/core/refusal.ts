/** An answer that isn't what the caller asked for. `code` is stable and for programs, the message is for people. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: Record<string, unknown>;
  readonly headers: Record<string, string>;

  constructor(
    status: number,
    code: string,
    message: string,
    more: { details?: Record<string, unknown>; headers?: Record<string, string> } = {}
  ) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = more.details ?? {};
    this.headers = more.headers ?? {};
  }
}

/** Somebody else's system fails, and may do better later. A job tries again; whoever waits himself gets the refusal. */
export class OutsideFailure extends Error {
  readonly #refusal: Refusal;

  constructor(message: string, refusal: Refusal, options?: ErrorOptions) {
    super(message, options);
    this.#refusal = refusal;
  }

  get refusal() {
    return this.#refusal;
  }
}

export const forbidden = () => new Refusal(403, 'FORBIDDEN', 'You may not do this');
export const notFound = (what: string) => new Refusal(404, 'NOT_FOUND', `${what} doesn't exist`);
export const versionConflict = () =>
  new Refusal(409, 'VERSION_CONFLICT', 'Somebody else has changed this meanwhile');
