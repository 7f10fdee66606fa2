import type { IntegrationProvider, IntegrationStatus } from '#contract/company.ts';
import type { Database } from './database.ts';

type Report = Omit<IntegrationStatus, 'provider'>;
type Reporter = (db: Database, companyId: string) => Report | undefined;

const reporters = new Map<IntegrationProvider, Reporter>();

/**
 * Each integration tells of itself here: how it stands with a company, or nothing where that isn't connected. It is
 * asked whenever somebody enters the company, so its answer costs one small look into its own tables.
 */
export function reportIntegration(provider: IntegrationProvider, report: Reporter) {
  reporters.set(provider, report);
}

/** The outside systems that a company is connected to, each with its state. */
export const listIntegrations = (db: Database, companyId: string): IntegrationStatus[] =>
  [...reporters].flatMap(([provider, report]) => {
    const status = report(db, companyId);
    return status ? { provider, ...status } : [];
  });
