export type UserSession = {
  family_id: string;
  active: boolean;
  current: boolean;
  revoked: boolean;
  country_code: string;
  user_agent: string;
  login_at: string;
  last_activity_at: string;
  expires_at: string;
  revoked_at: string;
};
export type LoginHistoryEntry = { at: string; user_agent: string; ip: string; failure_reason: string };
export type ListPage<Entry> = {
  entries: Entry[];
  page: number;
  per_page: number;
  total: number;
  total_pages: number;
};

/** The panel also reads lists of services that answer less than ours, so nothing is taken for granted. */
export const readSessionsPage = (answer: unknown) => readPage(answer, 'sessions', readSession);
export const readHistoryPage = (answer: unknown) => readPage(answer, 'items', readHistoryEntry);

function readPage<Entry>(
  answer: unknown,
  list: string,
  readEntry: (entry: Record<string, unknown>) => Entry | undefined
): ListPage<Entry> {
  const record = asRecord(answer);
  const received = Array.isArray(record[list]) ? (record[list] as unknown[]) : [];
  const entries = received.map((entry) => readEntry(asRecord(entry))).filter((entry) => entry !== undefined);
  const perPage = positive(record.per_page) ?? (entries.length || 25);
  const total = Math.max(positive(record.total) ?? 0, entries.length);
  return {
    entries,
    page: positive(record.page) ?? 1,
    per_page: perPage,
    total,
    total_pages: Math.max(positive(record.total_pages) ?? 0, Math.ceil(total / perPage))
  };
}

function readSession(session: Record<string, unknown>): UserSession | undefined {
  if (!text(session.family_id)) return undefined;
  return {
    family_id: text(session.family_id),
    active: session.active === true,
    current: session.current === true,
    revoked: session.revoked === true,
    country_code: text(session.country_code),
    user_agent: text(session.user_agent),
    login_at: text(session.login_at),
    last_activity_at: text(session.last_activity_at),
    expires_at: text(session.expires_at),
    revoked_at: text(session.revoked_at)
  };
}

const readHistoryEntry = (entry: Record<string, unknown>): LoginHistoryEntry => ({
  at: text(entry.at),
  user_agent: text(entry.user_agent),
  ip: text(entry.ip),
  failure_reason: text(entry.failure_reason)
});

const asRecord = (value: unknown) =>
  (value && typeof value === 'object' ? value : {}) as Record<string, unknown>;
const text = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';
const positive = (value: unknown) =>
  Number(value) > 0 && Number.isInteger(Number(value)) ? Number(value) : undefined;
