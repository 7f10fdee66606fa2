import type { IncomingItem } from '#contract/incoming-invoices.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';
import { foldText } from '#domain/search-text.ts';
import { expenseCategoryOf } from '../invoices/expense-category.ts';

/** How suppliers abroad name what they sell, in English, German, Italian and Slovenian; services come first. */
const signs: [ExpenseCategory, RegExp][] = [
  [
    'maintenance',
    /\b(maintenance|repair|installation|manutenzione|vzdrzevanj|popravil)|wartung|reparatur|montage/
  ],
  [
    'transport',
    /\b(freight|shipping|courier|delivery|trasporto|spedizione|prevoz|transport)|versand|fracht|spedition/
  ],
  [
    'professional_services',
    /\b(consult|translation|audit|legal|design review|consulenza|svetovanj)|beratung|ubersetzung/
  ],
  ['marketing', /\b(advert|campaign|catalogue|messe|pubblicita|oglasevanj)|werbung/],
  [
    'telecom',
    /\b(hosting|domain|cloud|subscription|licen[cs]e|software|workspace|internet|narocnin|abbonamento)|lizenz/
  ],
  ['rent', /\b(rental|lease|noleggio|najem)|miete/],
  ['office', /\b(paper|toner|stationery|cancelleria)|burobedarf|papier/],
  [
    'equipment',
    /\b(machine|press\b|pump|valve|cylinder|sensor|pompa|valvola|cilinder)|maschine|pumpe|ventil|zylinder/
  ],
  [
    'materials',
    /\b(steel|hose|seal|fitting|screw|cable|guarnizion|tesnil|jekl)|stahl|schlauch|dicht|schraub|kabel/
  ]
];

/** What an invoice was spent on; empty where its lines don't tell. The dearest line that does decides. */
export function categoryOfLines(items: Pick<IncomingItem, 'name' | 'total'>[]): ExpenseCategory | '' {
  const names = items.toSorted((a, b) => b.total - a.total).map(({ name }) => foldText(name));
  for (const name of names) {
    const found = signs.find(([, sign]) => sign.test(name));
    if (found) return found[0];
  }
  return expenseCategoryOf(items);
}
