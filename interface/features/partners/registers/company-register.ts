import { searchCompanyRegister } from '#contract/public-registers.ts';
import { askRegister, cleanText, registerAddress } from './ask-register.ts';

/** A company as the national register lists it. */
export type RegistryCompany = {
  firm_name: string;
  pib: string;
  mb: string;
  address: string;
  city: string;
  zip: string;
};
/** A company from the register that is to be a buyer or partner. */
export type RegisterBuyer = RegistryCompany & { jbkjs: string; country: string };
type RegistryQuery = { pib?: string; mb?: string; name?: string; city?: string };

const pageSize = 10;
const address = () => registerAddress(__REGISTERS__.companies, searchCompanyRegister);

/** Fails with one plain word where the query can't be asked. */
export async function searchBusinessRegistry(
  query: RegistryQuery,
  signal?: AbortSignal
): Promise<RegistryCompany[]> {
  const [pib = '', mb = '', name = ''] = [query.pib, query.mb, query.name].map((text) => text?.trim());
  if (!pib && !mb && !name) throw new Error('empty-query');
  if (pib && !/^(\d{9}|\d{12})$/.test(pib)) throw new Error('invalid-pib');
  if (mb && !/^\d{8}$/.test(mb)) throw new Error('invalid-mb');
  if (!pib && !mb && name.length < 3) throw new Error('name-too-short');

  const search = new URLSearchParams({
    isSearchExecuted: 'true',
    BankCode: '',
    AccountNumber: '',
    ControlNumber: '',
    CompanyNationalCode: mb,
    CompanyTaxCode: pib,
    CompanyName: name,
    City: query.city ?? '',
    TypeID: '1',
    OrderBy: '',
    'Pagging.CurrentPage': '1',
    'Pagging.PageSize': String(pageSize)
  });
  const answer = await askRegister(`${address()}?${search}`, signal);
  return readCompanies(await answer.text());
}

function readCompanies(html: string): RegistryCompany[] {
  const table = parsePage(html).querySelector('#companies tbody');
  // A page that only says "come back later" must not count as "nothing found".
  if (!table) throw new Error('The register answered without a list of results');
  return [...table.querySelectorAll('tr')].map((row) => {
    const cells = [...row.querySelectorAll('td')].map((cell) => cleanText(cell.textContent));
    const [firm_name = '', pib = '', mb = '', address = '', zip = '', city = ''] = cells;
    return { firm_name, pib, mb, address, city, zip };
  });
}

/** What the company's own page says of it; `opstina` is its municipality. */
export async function loadRegistryDetail(mb: string, signal?: AbortSignal) {
  const answer = await askRegister(`${address()}/${encodeURIComponent(mb)}`, signal);
  return parseRegistryDetail(await answer.text());
}

export function parseRegistryDetail(html: string) {
  const page = parsePage(html);
  const read = (id: string) => cleanText(page.querySelector(`input#${id}[readonly]`)?.getAttribute('value'));
  const detail = {
    firm_name: read('Name'),
    address: read('Address'),
    city: read('City'),
    opstina: read('Municipality')
  };
  if (!detail.firm_name) throw new Error('NBS detail page is missing the readonly legal name');
  return detail;
}

/** A parsed page is inert: it runs no script and loads nothing. */
const parsePage = (html: string) => new DOMParser().parseFromString(html, 'text/html');
