import { escapeHtml } from '../core/html.ts';
import type { RegisterEntry } from './entries.ts';

/** The public register of companies as people see it: a page of results, and a page for each company. */

export function resultPage(found: RegisterEntry[], total: number) {
  const rows = found.map(
    (entry) => `<tr>
  <td><a href="companies/${encodeURIComponent(entry.registration_number ?? '')}">${escapeHtml(entry.legal_name)}</a></td>
  ${[entry.tax_identifier, entry.registration_number, entry.address, entry.postal_code, entry.city]
    .map((fact) => `<td>${escapeHtml(fact ?? '')}</td>`)
    .join('')}
</tr>`
  );
  return page(`<p>Pronađeno: ${total}</p>
<table id="companies">
<thead><tr><th>Naziv</th><th>PIB</th><th>Matični broj</th><th>Adresa</th><th>Poštanski broj</th><th>Mesto</th></tr></thead>
<tbody>
${rows.join('\n')}
</tbody>
</table>`);
}

export function companyPage({ legal_name: name, address = '', city = '' }: RegisterEntry) {
  const fields = { Name: name, Address: address, City: city, Municipality: city };
  return page(
    Object.entries(fields)
      .map(([id, value]) => `<p><input id="${id}" value="${escapeHtml(value)}" readonly></p>`)
      .join('\n')
  );
}

const page = (content: string) => `<!doctype html>
<html lang="sr">
<meta charset="utf-8">
<title>Registar privrednih subjekata</title>
<h1>Registar privrednih subjekata</h1>
${content}
</html>`;
