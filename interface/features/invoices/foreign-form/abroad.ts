import type { BankAccount } from '#contract/bank-accounts.ts';
import type { Region } from '#contract/shapes.ts';
import { invoiceCurrencies } from '#domain/currencies.ts';

/** At home in Serbia there is the domestic invoice; a company abroad has this one for all its buyers. */
export const isForeignCountry = (country: string | undefined, region: Region) =>
  region === 'eu' || (Boolean(country) && country !== 'RS');

/** Payments from abroad don't arrive in dinars. */
export const isForeignCurrency = (currency: string) =>
  currency !== 'RSD' && (invoiceCurrencies as readonly string[]).includes(currency);

export const isForeignAccount = ({ currency }: BankAccount) => isForeignCurrency(currency);
