/** A partner as the company filter offers it. */
export type CompanyChoice = { name: string; pib: string; mb?: string };
/** One that occurs in a list. */
export type CompanyEntry = Required<CompanyChoice> & { count: number };

type PartnerRow = {
  client_firm_name?: string | null;
  client_pib?: string | null;
  client_mb?: string | null;
};

const byName = new Intl.Collator('sr-Latn').compare;

/** The partners of the rows. They merge by name, since not every document carries the numbers. */
export function listCompanies(rows: PartnerRow[] | null | undefined): CompanyEntry[] {
  const companies = new Map<string, CompanyEntry>();
  for (const row of rows ?? []) {
    const key = row.client_firm_name?.trim().toLowerCase();
    if (!row.client_firm_name || !key) continue;
    const company = companies.get(key) ?? { name: row.client_firm_name, pib: '', mb: '', count: 0 };
    company.count += 1;
    company.pib ||= row.client_pib ?? '';
    company.mb ||= row.client_mb ?? '';
    companies.set(key, company);
  }
  return [...companies.values()].sort((a, b) => byName(a.name, b.name));
}
