import { currentRegion } from '#core/addresses.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { workspaceModeStore } from '#core/workspace-mode.svelte.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import type { TourContext } from './steps.ts';

/** Read at this moment; `facts` are those of the page that starts the tour, and win. */
export function tourContext(facts: Record<string, unknown> = {}): TourContext {
  const companyId = String(
    companyStore.id || companyStore.access?.company_id || readPersistedKey('company_id') || ''
  );
  const permissions = permissionsIn(companyId);
  return {
    region: currentRegion(),
    layoutMode: workspaceModeStore.current,
    companyId,
    permissions,
    hasPermission: (key) => permissions.includes('*') || permissions.includes(key),
    ...facts
  };
}

/** A list that was stored for another company counts for nothing here. */
function permissionsIn(companyId: string): string[] {
  const record: { company_id?: unknown; permissions?: unknown } | null =
    companyStore.permissions ?? readStored();
  if (!record || String(record.company_id) !== companyId || !Array.isArray(record.permissions)) return [];
  return record.permissions.map((key) => String(key ?? '').trim()).filter(Boolean);
}

function readStored() {
  try {
    return JSON.parse(readPersistedKey('permissions') ?? 'null');
  } catch {
    return null;
  }
}
