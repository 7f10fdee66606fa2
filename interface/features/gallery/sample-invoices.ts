import ColorBadge from '#components/ColorBadge.svelte';
import Status, { type StatusKind } from '#components/Status.svelte';

const buyers = [
  'Panonija Hlad d.o.o.',
  'Voćar Oplenac d.o.o.',
  'Građa Timok d.o.o.',
  'Šumadija Transport d.o.o.',
  'Knjižara Čigra',
  'Ćuprija Staklo d.o.o.',
  'Tehnoservis Đurđević PR',
  'Vršac Metal d.o.o.'
];
const statuses: [StatusKind, string][] = [
  ['draft', 'Nacrt'],
  ['sent', 'Poslata'],
  ['info', 'Pregledana'],
  ['approved', 'Odobrena'],
  ['rejected', 'Odbijena'],
  ['cancelled', 'Stornirana']
];
const money = new Intl.NumberFormat('sr-Latn-RS', { minimumFractionDigits: 2 });
const twoDigits = (number: number) => String(number).padStart(2, '0');

export type SampleInvoice = ReturnType<typeof sampleInvoice>;

/** Always the same invoices, so that pictures of the page can be compared. */
export function sampleInvoices(count: number) {
  return Array.from({ length: count }, (_, index) => sampleInvoice(count - index));
}

function sampleInvoice(number: number) {
  const [kind, label] = statuses[(number * 5) % statuses.length] ?? ['draft', ''];
  const month = 1 + (number % 12);
  return {
    id: number,
    invoice_number: `2025-${String(number).padStart(4, '0')}`,
    client_firm_name: buyers[(number * 3) % buyers.length],
    invoice_date: `${twoDigits(1 + (number % 28))}.${twoDigits(month)}.2025.`,
    status: { component: Status, text: label, props: { kind, label } },
    storage:
      number % 3 === 0
        ? {
            component: ColorBadge,
            text: 'Arhiva',
            props: { color: 'blue' },
            popover: 'Beograd\nMagacin 2\nPolica 14'
          }
        : undefined,
    total_to_pay: money.format(((number * 7919) % 2_000_000) + 0.5)
  };
}
