import type { ConfigurationContent, ProcessingPolicy } from '#contract/assurance-settings.ts';
import type { Caller } from '../core/access.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { notFound } from '../core/refusal.ts';
import { enterPortfolio } from './sight.ts';
import './tables.ts';

export type PortfolioRow = {
  id: string;
  company_id: string;
  name: string;
  country_code: string;
  base_currency: string;
  folder_id: number | null;
  /** Who has decided last where it looks and what it reads there, and answers for that. */
  created_by: string | null;
  is_paused: number;
  /** Where proofs are put that don't go into the watched folder: one that it has made itself. */
  proof_folder_id: number | null;
  configuration: string;
  draft: string | null;
  revision: number;
  published_at: string | null;
  policy: string;
  policy_version: number;
  checked_at: string | null;
  created_at: string;
  version: number;
};

export const configurationOf = ({ configuration }: PortfolioRow) =>
  JSON.parse(configuration) as ConfigurationContent;
export const policyOf = ({ policy }: PortfolioRow) => JSON.parse(policy) as Omit<ProcessingPolicy, 'version'>;

type Call = {
  db: Database;
  caller: Caller;
  now: string;
  company: { id: string };
  params: { portfolioId: string };
};

/** The portfolio that the address names; one of another company doesn't exist. */
export function findPortfolio(call: Call) {
  const { db, company, params } = call;
  const row = db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id AND company_id = :companyId', {
    id: params.portfolioId,
    companyId: company.id
  });
  if (!row || !enterPortfolio(call, row.id)) throw notFound('This portfolio');
  return row;
}

export const listPortfolioRows = (db: Database, companyId: string) =>
  db.all<PortfolioRow>(
    `SELECT * FROM portfolios WHERE company_id = :companyId ORDER BY ${folded('name')}, id`,
    {
      companyId
    }
  );
