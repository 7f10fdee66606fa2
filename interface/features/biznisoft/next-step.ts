import type { BizniSoftLocation } from '#contract/biznisoft.ts';

type Facts = {
  isRunning: boolean;
  isInventoryOn: boolean;
  isConfigured: boolean;
  locations: Pick<BizniSoftLocation, 'warehouse_id'>[];
  hasCatalog: boolean;
};
export type NextStep = 'running' | 'inventory' | 'connection' | 'locations' | 'mapping' | 'catalog' | 'sync';

/** What must be done before anything else can be. */
export function nextStepOf({
  isRunning,
  isInventoryOn,
  isConfigured,
  locations,
  hasCatalog
}: Facts): NextStep {
  if (isRunning) return 'running';
  if (!isInventoryOn) return 'inventory';
  if (!isConfigured) return 'connection';
  if (locations.length === 0) return 'locations';
  if (locations.some(({ warehouse_id: id }) => !id)) return 'mapping';
  return hasCatalog ? 'sync' : 'catalog';
}
