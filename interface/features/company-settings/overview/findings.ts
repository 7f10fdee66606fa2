import type { SettingsOverview } from '#contract/company-settings.ts';
import { formatDateTime, formatNumber, formatSize } from '#core/format.ts';
import type { SettingsPlace } from '#core/addresses.ts';
import { translate } from '#core/language.svelte.ts';

export type Finding = {
  id: string;
  title: string;
  text: string;
  place: SettingsPlace;
  /** Somebody should settle it; the text then says what follows if not. */
  needsCare?: boolean;
  /** Nothing was done yet, and nothing is wrong with that. */
  isUntouched?: boolean;
};

const company = { tab: 'company' };
const people = { tab: 'access', subtab: 'users' };

/** How the company's set-up stands, what should be mended first. */
export function readFindings(overview: SettingsOverview): Finding[] {
  const { missing_facts, has_logo, bank_accounts, people: staff, exchange, invoices, storage } = overview;
  const withoutFactor = staff.without_second_factor_count;
  const isNearlyFull = storage.used_bytes >= 0.9 * storage.limit_bytes;
  const findings: Finding[] = [
    missing_facts.length > 0
      ? {
          id: 'facts',
          title: translate('settings.overview.factsMissing'),
          text: translate('settings.overview.factsMissingText', {
            values: { facts: missing_facts.map(factName).join(', ') }
          }),
          place: company,
          needsCare: true
        }
      : {
          id: 'facts',
          title: translate('settings.overview.facts'),
          text: translate('settings.overview.factsText'),
          place: company
        },
    bank_accounts.count === 0
      ? {
          id: 'accounts',
          title: translate('settings.overview.accountsMissing'),
          text: translate('company.noAccounts'),
          place: company,
          needsCare: true
        }
      : {
          id: 'accounts',
          title: translate('company.bankAccounts'),
          text: translate('settings.overview.accountsText', {
            values: { count: bank_accounts.count, foreign: bank_accounts.foreign_currency_count }
          }),
          place: company
        },
    has_logo
      ? {
          id: 'logo',
          title: translate('company.logo'),
          text: translate('settings.overview.logoText'),
          place: company
        }
      : {
          id: 'logo',
          title: translate('settings.overview.logoMissing'),
          text: translate('settings.overview.logoMissingText'),
          place: company,
          needsCare: true
        },
    withoutFactor > 0
      ? {
          id: 'people',
          title: translate('settings.overview.passwordOnly', { values: { count: withoutFactor } }),
          text: translate('settings.overview.passwordOnlyText'),
          place: people,
          needsCare: true
        }
      : { id: 'people', title: translate('access.users'), text: describePeople(staff), place: people },
    {
      id: 'invoices',
      title: translate('settings.tabs.invoices'),
      text: translate('settings.overview.invoicesText', {
        values: { issued: formatNumber(invoices.issued_count), drafts: formatNumber(invoices.draft_count) }
      }),
      place: { tab: 'invoices' }
    },
    {
      id: 'storage',
      title: translate(isNearlyFull ? 'settings.overview.storageLow' : 'workspaceBar.storage'),
      text: `${formatSize(storage.used_bytes)} / ${formatSize(storage.limit_bytes)}`,
      place: { tab: 'export' },
      needsCare: isNearlyFull
    }
  ];
  if (exchange) findings.push(describeExchange(exchange.syncs));
  return findings;
}

function describeExchange([last]: NonNullable<SettingsOverview['exchange']>['syncs']): Finding {
  const title = translate('settings.overview.exchange');
  const place = {};
  if (!last) {
    const text = translate('settings.overview.neverSynced');
    return { id: 'exchange', title, text, place, isUntouched: true };
  }
  const time = formatDateTime(last.finished_at ?? last.started_at);
  const hasFailed = last.status === 'failed';
  return {
    id: 'exchange',
    title: hasFailed ? translate('settings.overview.syncFailed') : title,
    text: translate(hasFailed ? 'settings.overview.syncFailedText' : 'settings.overview.synced', {
      values: { time }
    }),
    place,
    needsCare: hasFailed
  };
}

const describePeople = ({ count, administrator_count, invited_count }: SettingsOverview['people']) =>
  [
    translate('roles.memberCount', { values: { count } }),
    translate('settings.overview.administrators', { values: { count: administrator_count } }),
    invited_count > 0 && translate('settings.overview.invited', { values: { count: invited_count } })
  ]
    .filter(Boolean)
    .join(', ');

function factName(fact: string) {
  switch (fact) {
    case 'email':
      return translate('partners.email');
    case 'city':
      return translate('createCompany.fields.city');
    case 'zip':
      return translate('createCompany.fields.zip');
    default:
      return translate('createCompany.fields.address');
  }
}
