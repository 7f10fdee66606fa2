/*
 * Loads bank statements, the detail of one statement and the turnover from BizniSoft, and keeps
 * loading and error state for each of the three. The filter is derived from period, account and
 * page; loadStatements takes it along with a signal from its caller, who aborts that signal when
 * the filter changes. The detail has its own abort controller, so opening another statement or
 * closing the current one ends the request before. An aborted request leaves the state alone, as a
 * newer call may already have set it.
 */
import {
  getBankStatement,
  getBizniSoftTurnover,
  listBankStatements,
  type BankStatement,
  type BankStatementDetail,
  type BizniSoftTurnover,
  type StatementsPage
} from '#contract/biznisoft.ts';
import type { Period } from '#components/table/period.ts';
import { codeOf, failureText, isCancelled, type PlainMessageKey } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { readAllPages } from '#core/read-all-pages.ts';
import { translate } from '#core/language.svelte.ts';
import { bizniSoftFailures } from './words.ts';

const emptyPage: StatementsPage = { items: [], total: 0, per_page: 20, accounts: [] };

/** From the first of last month on. */
function usualPeriod(now = new Date()): Period {
  // Date carries a month of -1 over into the year before: on 15 January 2026 the period starts on
  // 2025-12-01.
  return { from: localDay(new Date(now.getFullYear(), now.getMonth() - 1, 1)), to: localDay(now) };
}

/**
 * An open end is an empty string in the period but must be undefined in the query.
 */
const periodOf = ({ from, to }: Period) => ({ from: from || undefined, to: to || undefined });

/** The reason in BizniSoft's own words, else what to do about it. */
const reasonOf = (error: unknown, otherwise: PlainMessageKey) =>
  codeOf(error) in bizniSoftFailures ? failureText(error, bizniSoftFailures) : translate(otherwise);

/** What the company's books in BizniSoft say of its accounts and sales. Nothing here changes them. */
export class Finance {
  period = $state.raw(usualPeriod());
  account = $state('');
  page = $state(1);

  statements = $state.raw(emptyPage);
  isLoadingStatements = $state(false);
  statementsError = $state('');

  detail = $state.raw<BankStatementDetail>();
  /** The statement whose detail is asked for. */
  askedId = $state('');
  isLoadingDetail = $state(false);
  detailError = $state('');

  turnover = $state.raw<BizniSoftTurnover>();
  isLoadingTurnover = $state(false);
  turnoverError = $state('');

  #detailRequest?: AbortController;

  /**
   * The page is part of it, so turning the page changes the filter just as a new period does.
   */
  readonly filter = $derived({ ...this.period, account: this.account, page: this.page });

  narrow = (changes: { period?: Period; account?: string }) => {
    this.period = changes.period ?? this.period;
    // Only undefined keeps the old account; an empty string gets through and lifts the
    // restriction.
    this.account = changes.account ?? this.account;
    // The narrowed list may have fewer pages than the one shown before.
    this.page = 1;
  };

  /** A newer filter ends the request of an older one, whose answer no longer counts. */
  loadStatements = async ({ account, page, ...period }: Finance['filter'], signal: AbortSignal) => {
    this.isLoadingStatements = true;
    this.statementsError = '';
    // The open detail may belong to a statement that the new list no longer holds.
    this.closeDetail();
    try {
      this.statements = await apiClient.call(listBankStatements, {
        query: { ...periodOf(period), account: account || undefined, page },
        signal,
        skipErrorReportPrompt: true
      });
    } catch (error) {
      // Must come before any assignment: the newer request has already cleared the error and set
      // the loading flag for itself.
      if (signal.aborted) return;
      this.statementsError = reasonOf(error, 'settings.integrations.biznisoft.finance.retryHint');
    }
    if (!signal.aborted) this.isLoadingStatements = false;
  };

  /** Those of all pages that the filter finds. */
  readAllStatements = () => {
    // The page is taken out because readAllPages supplies its own; period and account are fixed at
    // this moment, so later filter changes don't mix into the pages.
    const { account, page: _page, ...period } = this.filter;
    return readAllPages(async (page) => {
      const { items, total } = await apiClient.call(listBankStatements, {
        query: { ...periodOf(period), account: account || undefined, page }
      });
      // Renamed to the members that readAllPages works with.
      return { data: items, total_items: total };
    });
  };

  openDetail = async ({ id }: Pick<BankStatement, 'id'>) => {
    if (!id) return;
    this.#detailRequest?.abort();
    // Kept in a local too, because the field may point to a later request by the time this one
    // ends.
    const request = (this.#detailRequest = new AbortController());
    this.askedId = id;
    this.isLoadingDetail = true;
    this.detailError = '';
    // Cleared first, so the previous statement isn't shown under the new askedId.
    this.detail = undefined;
    try {
      this.detail = await apiClient.call(getBankStatement, {
        params: { statementId: id },
        signal: request.signal,
        skipErrorReportPrompt: true
      });
    } catch (error) {
      // Whoever cancelled, closeDetail or a later openDetail, has already set the fields; going on
      // would end the loading of the later request.
      if (isCancelled(error)) return;
      this.detailError = reasonOf(error, 'settings.integrations.biznisoft.finance.statementDetailFailed');
    }
    this.isLoadingDetail = false;
  };

  closeDetail = () => {
    // Without this, an answer still under way would fill the detail again after closing.
    this.#detailRequest?.abort();
    this.detail = undefined;
    this.askedId = '';
    this.isLoadingDetail = false;
    this.detailError = '';
  };

  loadTurnover = async (period: Period, signal: AbortSignal) => {
    this.isLoadingTurnover = true;
    this.turnoverError = '';
    try {
      this.turnover = await apiClient.call(getBizniSoftTurnover, {
        query: periodOf(period),
        signal,
        skipErrorReportPrompt: true
      });
    } catch (error) {
      // As with statements, an aborted call leaves error and loading flag to its successor. The
      // last turnover stays in place when a request fails, with the error beside it.
      if (signal.aborted) return;
      this.turnoverError = reasonOf(error, 'settings.integrations.biznisoft.finance.retryHint');
    }
    if (!signal.aborted) this.isLoadingTurnover = false;
  };
}
