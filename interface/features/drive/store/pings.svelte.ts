import {
  listDocumentPings,
  listPingCandidates,
  seeDocumentPings,
  type DocumentPingRecord
} from '#contract/drive-access.ts';
import { apiClient } from '#core/http.ts';

export type DocumentPingCounts = {
  unreadByNode: Record<string, number>;
  /** Of all folders around a file, not only of the nearest one. */
  unreadByFolder: Record<string, number>;
  unreadByWorkspace: Record<string, number>;
  unreadBySharedRoot: Record<string, number>;
  totalUnread: number;
};

/** A file counts for its drive only where the user reaches it there, and not through another company's folder. */
export function aggregatePingCounts(summaries: DocumentPingRecord[], total?: number): DocumentPingCounts {
  const counts: DocumentPingCounts = {
    unreadByNode: {},
    unreadByFolder: {},
    unreadByWorkspace: {},
    unreadBySharedRoot: {},
    totalUnread: 0
  };
  const add = (sums: Record<string, number>, id: string, count: number) => {
    if (id) sums[id] = (sums[id] ?? 0) + count;
  };
  for (const summary of summaries) {
    const count = Math.max(0, summary.unseen_count || 0);
    if (!summary.node_id || count === 0) continue;
    add(counts.unreadByNode, summary.node_id, count);
    for (const id of new Set(summary.ancestor_node_ids)) add(counts.unreadByFolder, id, count);
    if (summary.access_scope === 'workspace') add(counts.unreadByWorkspace, summary.workspace_id, count);
    if (summary.access_scope === 'shared') add(counts.unreadBySharedRoot, summary.shared_root_id, count);
    counts.totalUnread += count;
  }
  if (total !== undefined && Number.isFinite(total) && total >= 0) counts.totalUnread = Math.trunc(total);
  return counts;
}

/** The documents of the company to which colleagues have drawn the user's attention. */
class DocumentPingStore {
  /** Of which company the pings are; empty before they were loaded. */
  companyId = $state('');
  summaries = $state.raw<DocumentPingRecord[]>([]);
  #total = $state.raw<number>();
  readonly counts = $derived(aggregatePingCounts(this.summaries, this.#total));

  summaryOf = (nodeId: string) => this.summaries.find(({ node_id }) => node_id === nodeId);

  async loadUnread({ companyId, signal }: { companyId: string; signal?: AbortSignal }) {
    const { summaries, total } = await apiClient.call(listDocumentPings, {
      headers: { company_id: companyId },
      signal,
      skipErrorReportPrompt: true
    });
    if (signal?.aborted) return;
    this.companyId = companyId;
    this.summaries = summaries;
    this.#total = total;
  }

  /** The service marks their notifications read, too. */
  async markSeen(nodeId: string) {
    const seen = this.summaryOf(nodeId);
    this.summaries = this.summaries.filter((summary) => summary !== seen);
    if (this.#total !== undefined) this.#total -= seen?.unseen_count ?? 0;
    await apiClient.call(seeDocumentPings, { params: { nodeId } });
  }
}

export const documentPingStore = new DocumentPingStore();

type Candidates = Awaited<ReturnType<typeof askForCandidates>>;
type Page = { q?: string; limit?: number; cursor?: string };

const lifetime = 60_000;
/** Who may see a document seldom changes while one chooses among them. */
const asked = new Map<string, { answer: Promise<Candidates>; until: number }>();

const askForCandidates = (nodeId: string, { q = '', limit = 100, cursor = '' }: Page) =>
  apiClient.call(listPingCandidates, {
    params: { nodeId },
    query: {
      ...(q && { q }),
      limit: Math.min(Math.max(Math.trunc(limit) || 1, 1), 100),
      ...(cursor && { cursor })
    }
  });

/** The people who can be pinged about a document. Equal questions share one answer for a minute. */
export function getPingCandidates(nodeId: string, page: Page = {}, now = Date.now()) {
  for (const [key, { until }] of asked) if (until <= now) asked.delete(key);
  const key = JSON.stringify([nodeId, page.q?.trim(), page.limit, page.cursor]);
  const known = asked.get(key);
  if (known) return known.answer;
  const answer = askForCandidates(nodeId, { ...page, q: page.q?.trim() });
  asked.set(key, { answer, until: now + lifetime });
  answer.catch(() => {
    if (asked.get(key)?.answer === answer) asked.delete(key);
  });
  return answer;
}
