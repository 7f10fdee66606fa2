/*
 * Supplies the audit log and the security events as lists that the service pages, searches and
 * filters. Both pass their query through queryOf, so the two endpoints get the same parameters.
 * Each call makes a new list with a state of its own.
 */
import { listAuditLog, listSecurityEvents } from '#contract/audit.ts';
import { ServerList, type ListQuery } from '#components/table/server-list.svelte.ts';
import { apiClient } from '#core/http.ts';

export type LogFilters = { action: string; userId: string };
/**
 * An empty string stands for a filter that isn't set; queryOf turns it into undefined.
 */
const noFilters: LogFilters = { action: '', userId: '' };

/** In the order in which the service knows them, and only what is set. */
const queryOf = ({ page, perPage, search, filters }: ListQuery & { filters: LogFilters }) => ({
  page,
  per_page: perPage,
  user_id: filters.userId || undefined,
  action: (filters.action || undefined) as never,
  search: search.trim() || undefined
});

export const auditLog = () =>
  new ServerList({
    name: 'audit-log',
    noFilters,
    load: async (query, signal) => {
      const { data, total_items: total } = await apiClient.call(listAuditLog, {
        query: queryOf(query),
        signal
      });
      return { rows: data, total };
    }
  });

export const securityEvents = () =>
  new ServerList({
    name: 'security-events',
    noFilters,
    load: async (query, signal) => {
      const { data, total_items: total } = await apiClient.call(listSecurityEvents, {
        query: queryOf(query),
        signal
      });
      return { rows: data, total };
    }
  });
