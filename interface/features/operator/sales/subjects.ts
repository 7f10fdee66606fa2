import { listAdminCompanies } from '#contract/admin-companies.ts';
import { listAdminUsers } from '#contract/admin-users.ts';
import type { KanbanCard } from '#contract/admin-boards.ts';
import { apiClient } from '#core/http.ts';

/** An account that a card can follow. */
export type Subject = { value: string; label: string; hint?: string };

const mostListed = 8;

export async function findSubjects(type: KanbanCard['subject_type'], search: string, signal: AbortSignal) {
  const query = { search, per_page: mostListed };
  if (type === 'company') {
    const { items, total } = await apiClient.call(listAdminCompanies, { query, signal });
    return {
      items: items.map(({ id, name, pib }): Subject => ({
        value: id,
        label: name,
        hint: pib && `PIB ${pib}`
      })),
      hasMore: total > items.length
    };
  }
  const { items, total } = await apiClient.call(listAdminUsers, { query, signal });
  return {
    items: items.map((user): Subject => {
      const name = [user.first_name, user.last_name].filter(Boolean).join(' ');
      return { value: user.id, label: name || user.username, hint: user.email ?? undefined };
    }),
    hasMore: total > items.length
  };
}
