import {
  createCompany,
  type CompanyData,
  type NewCompany,
  type RegistryBankAccount
} from '#contract/company.ts';
import type { Answer } from '#contract/endpoint.ts';
import type { BankSourceCapability } from '#contract/registers.ts';
import { isValidTaxIdentifier, normalizeTaxIdentifier } from '#domain/company-identifiers.ts';
import { isIban } from '#domain/iban.ts';
import { readAccount } from '#domain/payment-qr.ts';
import { apiClient } from '#core/http.ts';
import { Operation } from '#core/operation.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { wrongTaxIdentifier, type CreationText } from './failures.ts';
import {
  fetchBankSourceCapability,
  fetchRegistryCapability,
  lookupBankAccountsInRegistry,
  lookupCompanyInRegistry,
  type RegistryCompanyFacts
} from './registers.ts';

export type CreateCompanyStep = 'country' | 'lookup' | 'manual' | 'preview';
type CompanyForm = Record<
  'name' | 'pib' | 'mb' | 'address' | 'city' | 'zip' | 'account' | 'iban' | 'swift' | 'phone',
  string
>;
type Faults = Partial<Record<keyof CompanyForm, CreationText>>;

/** Long enough to see that the company was found, before its facts take the place of the search. */
const foundPause = 400;
const typingPause = 600;

/** The way from a country to a company: found in the register, or typed in. */
export class CompanyCreation {
  country = $state('');
  step = $state<CreateCompanyStep>('country');
  capabilityState = $state<'loading' | 'ready' | 'error'>('loading');
  canLookUp = $state(false);
  bankCapability = $state.raw<BankSourceCapability | null>(null);

  identifier = $state('');
  lookupStatus = $state<'idle' | 'loading' | 'found' | 'notfound' | 'error'>('idle');
  prefilled = $state(false);
  form: CompanyForm;
  serverError = $state<CreationText>();
  busy = $state(false);

  #tried = $state(false);

  readonly isDomestic = $derived(this.country === 'RS');
  /** Until the user has tried to go on, only a tax number that has all its digits counts as wrong. */
  readonly faults = $derived(this.#tried ? this.#findFaults() : this.#mistypedIdentifier());

  readonly #defaultPhone: string;
  /** Ends whatever still runs for an earlier country or number. */
  readonly #requests = createRequestScope();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #lookedUp = '';
  #found: { facts: RegistryCompanyFacts; accounts: RegistryBankAccount[] } | undefined;
  readonly #operation = new Operation<Omit<NewCompany, 'operation_id'>>();

  constructor(defaultPhone = '') {
    this.#defaultPhone = defaultPhone;
    this.form = $state(this.#emptyForm());
  }

  async chooseCountry(code: string) {
    if (!code || code === this.country) return;
    this.reset();
    this.country = code;
    const { isCurrent } = this.#requests.begin();
    const [registry, banks] = await Promise.allSettled([
      fetchRegistryCapability(code),
      fetchBankSourceCapability(code)
    ]);
    if (!isCurrent()) return;
    this.bankCapability = banks.status === 'fulfilled' ? banks.value : null;
    if (registry.status === 'fulfilled') {
      this.capabilityState = 'ready';
      this.canLookUp = registry.value.lookup_supported;
      this.#goTo(this.canLookUp ? 'lookup' : 'manual');
    } else {
      this.capabilityState = 'error';
      this.#goTo('manual');
    }
  }

  /** Looks the number up once the user pauses and it can be one. */
  typeIdentifier(text: string) {
    this.identifier = text;
    this.#tried = false;
    const identifier = normalizeTaxIdentifier(text, this.country);
    if (identifier === this.#lookedUp) return;
    this.#forgetLookup();
    if (isValidTaxIdentifier(identifier, this.country)) {
      this.#timer = setTimeout(() => this.lookUp(), typingPause);
    }
  }

  async lookUp() {
    const { country } = this;
    const identifier = normalizeTaxIdentifier(this.identifier, country);
    this.#tried = true;
    if (this.faults.pib || (identifier === this.#lookedUp && this.lookupStatus !== 'error')) return;

    this.#forgetLookup();
    this.#lookedUp = identifier;
    this.lookupStatus = 'loading';
    const { isCurrent } = this.#requests.begin();
    const canListAccounts = this.bankCapability?.public_registry.lookup_supported;
    const [company, accounts] = await Promise.allSettled([
      lookupCompanyInRegistry(country, identifier),
      canListAccounts ? lookupBankAccountsInRegistry(country, identifier) : []
    ]);
    if (!isCurrent()) return;
    if (company.status === 'rejected') {
      this.lookupStatus = 'error';
    } else if (!company.value) {
      this.lookupStatus = 'notfound';
    } else {
      const facts = company.value;
      this.#found = { facts, accounts: accounts.status === 'fulfilled' ? accounts.value : [] };
      this.lookupStatus = 'found';
      this.#timer = setTimeout(() => this.#takeOver(facts), foundPause);
    }
  }

  /** For companies that the register doesn't know, or doesn't give. */
  typeIn() {
    this.form.pib = this.identifier.trim();
    this.#goTo('manual');
  }

  /** Back to the search, for another number. */
  chooseAgain() {
    this.#forgetLookup();
    // What the user typed in himself stays: the next number may be unknown too.
    if (this.prefilled) this.form = { ...this.#emptyForm(), phone: this.form.phone };
    this.prefilled = false;
    this.identifier = '';
    this.#goTo('lookup');
  }

  /** Answers nothing where something has to be mended first. A refusal of the service is thrown. */
  async create(duringFirstSteps: boolean): Promise<CompanyData | undefined> {
    this.#tried = true;
    if (this.busy || Object.keys(this.faults).length > 0) return;
    this.busy = true;
    this.serverError = undefined;
    try {
      const { company } = await this.#send(this.#body(duringFirstSteps));
      this.reset();
      return company;
    } finally {
      this.busy = false;
    }
  }

  #send(wanted: Omit<NewCompany, 'operation_id'>): Promise<Answer<typeof createCompany>> {
    return this.#operation.send(
      wanted,
      (sent, operation_id) => apiClient.call(createCompany, { body: { ...sent, operation_id } }),
      async (created, sent) => {
        if (sent.pib !== wanted.pib) return this.#send(wanted);
        reportError('errors.doneBeforeChanges');
        return created;
      }
    );
  }

  reset() {
    this.#forgetLookup();
    this.country = '';
    this.#goTo('country');
    this.capabilityState = 'loading';
    this.canLookUp = false;
    this.bankCapability = null;
    this.identifier = '';
    this.prefilled = false;
    this.form = this.#emptyForm();
  }

  stop() {
    clearTimeout(this.#timer);
    this.#requests.dispose();
  }

  #emptyForm(): CompanyForm {
    const phone = this.#defaultPhone;
    const texts = { name: '', pib: '', mb: '', address: '', city: '', zip: '' };
    return { ...texts, account: '', iban: '', swift: '', phone };
  }

  #forgetLookup() {
    clearTimeout(this.#timer);
    this.#requests.invalidate();
    this.#lookedUp = '';
    this.#found = undefined;
    this.lookupStatus = 'idle';
  }

  #takeOver({ firm_name: name, pib, mb, address, city, zip }: RegistryCompanyFacts) {
    this.form = { ...this.#emptyForm(), name, pib, mb, address, city, zip, phone: this.form.phone };
    this.prefilled = true;
    this.#goTo(name && mb ? 'preview' : 'manual');
  }

  #goTo(step: CreateCompanyStep) {
    this.step = step;
    this.#tried = false;
    this.serverError = undefined;
  }

  #findFaults(): Faults {
    const { name, pib, mb, account, iban, phone } = this.form;
    const noPhone = phone.trim() ? {} : { phone: 'createCompany.errors.phoneRequired' as const };
    if (this.step === 'lookup') return this.#identifierFault(this.identifier);
    // What the register says can't be mended here.
    if (this.step === 'preview') return noPhone;
    return {
      ...(!name.trim() && { name: 'createCompany.errors.nameRequired' }),
      ...this.#identifierFault(pib),
      ...(!mb.trim() && { mb: 'createCompany.errors.mbRequired' }),
      ...(account.trim() && !readAccount(account) && { account: 'createCompany.errors.account' }),
      ...(iban.trim() && !isIban(compact(iban)) && { iban: 'createCompany.errors.iban' }),
      ...noPhone
    };
  }

  #identifierFault(text: string): Faults {
    const identifier = normalizeTaxIdentifier(text, this.country);
    if (!identifier) return { pib: 'createCompany.errors.pibRequired' };
    return isValidTaxIdentifier(identifier, this.country) ? {} : { pib: wrongTaxIdentifier(this.country) };
  }

  #mistypedIdentifier(): Faults {
    const typed = this.step === 'lookup' ? this.identifier : this.form.pib;
    const isWhole = this.isDomestic && /^\d{9,}$/.test(normalizeTaxIdentifier(typed, this.country));
    return isWhole ? this.#identifierFault(typed) : {};
  }

  #body(duringFirstSteps: boolean) {
    const { country } = this;
    const { account, iban, swift, ...form } = this.form;
    const pib = normalizeTaxIdentifier(form.pib, country);
    // The number may have been changed since: the accounts belong to the company that was found.
    const found = this.#found?.facts.pib === pib ? this.#found : undefined;
    const typed = {
      account: account.trim(),
      iban: compact(iban),
      swift: compact(swift),
      bank: '',
      currency: this.isDomestic ? 'RSD' : 'EUR',
      source_provider: ''
    };
    const typedAccounts = typed.account || typed.iban ? [typed] : [];
    return {
      ...form,
      pib,
      country,
      ...(found && { source_provider: found.facts.source_provider }),
      bank_accounts: [...(found?.accounts ?? []), ...typedAccounts],
      ...(duringFirstSteps && { initial_onboarding: true })
    };
  }
}

const compact = (typed: string) => typed.replace(/\s/g, '').toUpperCase();
