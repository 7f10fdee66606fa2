import type { BankStatementDetail, BizniSoftFault, BizniSoftTurnover } from '#contract/biznisoft.ts';
import type { OutsideArticle } from '../sellables/outside-articles.ts';

/** How a company's BizniSoft database is reached. */
export type Connection = {
  host: string;
  port: number;
  user: string;
  password: string;
  tls: boolean;
  database: string;
};

export type Place = { code: string; name: string };
/** Either end may be open. */
export type Period = { from?: string; to?: string };

/** An open BizniSoft database. What fails while it reads is told by an ordinary error. */
export type Source = {
  readPlaces(): Promise<Place[]>;
  readArticles(): Promise<OutsideArticle[]>;
  /** How much of each article there is at a place, also of those that have run out there. */
  readStock(place: string): Promise<Map<string, number>>;
  readAccounts(): Promise<string[]>;
  /** The newest first. */
  readStatements(filter: Period & { account?: string }): Promise<BankStatementDetail[]>;
  readStatement(id: string): Promise<BankStatementDetail | undefined>;
  readTurnover(period: Period): Promise<BizniSoftTurnover>;
};

/** Why a database didn't open. */
export class SourceRefused extends Error {
  readonly code: BizniSoftFault;

  constructor(code: BizniSoftFault) {
    super(`BizniSoft: ${code}`);
    this.code = code;
  }
}
