import { parseDate } from '@internationalized/date';
import type { Database } from '../core/database.ts';
import { beginningOf, dayOf } from '../core/days.ts';
import { addReceipt } from './intake.ts';
import { readJournal } from './journal.ts';
import { writeVerificationAddress } from './verification.ts';
import { warrantyEnd } from './warranties.ts';

type Shop = { tin: string; name: string; address: string[]; cashier: string; device: string };
type Goods = [name: string, cents: number, quantity?: number];
type Receipt = { shop: Shop; goods: Goods[]; buyer?: string; at: string; count: number };

const shop = (tin: string, name: string, address: string, cashier: string, device: string): Shop => ({
  tin,
  name,
  address: address.split('; '),
  cashier,
  device
});

const shops = {
  tools: shop('106931844', 'Гвожђара Чекић ПР', 'Цара Душана 62, Земун', 'Марина П.', '7KXQ2M4P'),
  fuel: shop('104882017', 'Пумпа Јарчина 3', 'Пумпа 3; Батајнички друм 18, Земун', 'Жељко В.', 'PJ3A77D1'),
  electro: shop(
    '102557390',
    'Дунав Електро д.о.о.',
    'Продавница 4; Главна 31, Земун',
    'Ивана С.',
    'DE4M19QX'
  ),
  books: shop('107340025', 'Књижара Чигра', 'Немањина 9, Београд', 'Соња Р.', 'CGR85K2T'),
  bakery: shop('109226471', 'Пекара Жито и со', 'Угриновачка 104, Земун', 'Драган М.', 'ZS01PKR9'),
  restaurant: shop('105714483', 'Ресторан Равни Брест', 'Кеј ослобођења 20, Земун', 'Нада Ј.', 'RBR6T2WE'),
  tyres: shop('103998152', 'Сервис Гума Точак', 'Првомајска 77, Земун', 'Бора Т.', 'GT77SRV4'),
  parking: shop('100362281', 'Паркинг Зелена зона', 'Гаража Југ, Београд', 'Аутомат 12', 'PZZ12AUT')
};

/** What the company buys again and again: every how many days, whether it is named as the buyer. */
const habits: { shop: Shop; every: number; goods: Goods[]; forCompany: boolean }[] = [
  { shop: shops.fuel, every: 4, goods: [['Евро дизел /литар', 20_890, 48.2]], forCompany: true },
  { shop: shops.parking, every: 9, goods: [['Паркинг карта, 2 сата', 12_000, 2]], forCompany: false },
  {
    shop: shops.bakery,
    every: 6,
    goods: [
      ['Пецива за састанак', 35_000, 4],
      ['Јогурт 1 л', 18_500, 4]
    ],
    forCompany: true
  },
  {
    shop: shops.tools,
    every: 11,
    goods: [
      ['Бургије за метал, 19 ком', 185_000, 2],
      ['Радне рукавице, кожа', 49_000, 6]
    ],
    forCompany: true
  },
  { shop: shops.books, every: 13, goods: [['Папир А4, 500 листова', 62_000, 5]], forCompany: true },
  { shop: shops.restaurant, every: 17, goods: [['Ручак са купцем', 423_000, 2]], forCompany: true }
];

/** Bought with a warranty: how many days are left of how many years. */
const warranted: { shop: Shop; goods: Goods[]; left: number; years: number }[] = [
  { shop: shops.electro, goods: [['Клима уређај 12.000 BTU, уградња', 5_899_000]], left: 2, years: 2 },
  { shop: shops.tools, goods: [['Акумулаторска брусилица, батерија 4 Ah', 2_430_000]], left: 5, years: 3 },
  { shop: shops.tyres, goods: [['Летње гуме 195/65 R15', 960_000, 4]], left: 10, years: 1 },
  { shop: shops.electro, goods: [['Монитор 27"', 3_149_000]], left: 16, years: 2 },
  { shop: shops.books, goods: [['Ласерски штампач', 2_785_000]], left: 23, years: 2 },
  { shop: shops.tools, goods: [['Усисивач за радионицу, 30 л', 1_999_000]], left: 76, years: 2 },
  { shop: shops.electro, goods: [['Фрижидер за чајну кухињу', 4_250_000]], left: 149, years: 3 },
  { shop: shops.electro, goods: [['Стабилизатор напона 3 kVA', 1_678_000]], left: 233, years: 2 },
  { shop: shops.tools, goods: [['Ударна бушилица 850 W', 1_299_000]], left: 712, years: 2 },
  { shop: shops.electro, goods: [['Телефон за терен', 3_699_000]], left: -7, years: 2 }
];

const months = 13;

/** More than a year of small purchases, and goods whose warranties end in the coming days. */
export function addSampleReceipts(db: Database, company: { id: string; pib: string }, now: string) {
  const today = parseDate(dayOf(now));
  let count = 1000;
  const add = (receipt: Omit<Receipt, 'count' | 'at'>, day: string, hour: number) => {
    count += 7;
    const at = new Date(Date.parse(beginningOf(day)) + hour * 3_600_000 + count * 1000).toISOString();
    if (at < now) return { day, id: addPrinted(db, company, { ...receipt, at, count }) };
  };
  const ownNumber = `10:${company.pib}`;
  for (const [place, { shop: where, every, goods, forCompany }] of habits.entries()) {
    for (let ago = place % 3; ago < months * 30; ago += every) {
      // No two receipts alike, and now and then somebody else's number at the till.
      const [first, ...others] = goods;
      const bought: Goods[] = [
        [first![0], first![1] + ((ago * 37) % 29) * 100, first![2]],
        ...others.slice(ago % 2)
      ];
      const buyer = forCompany ? (ago % 23 === 5 ? '10:101134702' : ownNumber) : undefined;
      add({ shop: where, goods: bought, buyer }, today.subtract({ days: ago }).toString(), 8 + (ago % 9));
    }
  }
  for (const { shop: where, goods, left, years } of warranted) {
    const day = today.add({ days: left }).subtract({ years }).toString();
    const added = add({ shop: where, goods, buyer: ownNumber }, day, 11);
    if (!added) continue;
    db.update('fiscal_receipts', added.id, {
      is_warranty: true,
      warranty_years: years,
      warranty_until: warrantyEnd(day, years)
    });
  }
}

function addPrinted(db: Database, company: { id: string; pib: string }, receipt: Receipt) {
  const read = readJournal(printReceipt(receipt));
  const facts = { ...read, verification_url: writeVerificationAddress(read) };
  return addReceipt(db, company, { facts, pictureHash: null, isPending: false }, { at: receipt.at }).id;
}

const width = 40;
const between = (left: string, right: string) => left + right.padStart(width - left.length);
const centred = (text: string) => text.padStart(Math.floor((width + text.length) / 2));
const titled = (text: string, sign: string) =>
  text.padStart(Math.floor((width + text.length) / 2), sign).padEnd(width, sign);
const written = (amount: number, digits = 2) =>
  amount.toLocaleString('de-DE', { minimumFractionDigits: digits, maximumFractionDigits: 3 });

/** A receipt as shops print it. */
export function printReceipt({
  shop: { tin, name, address, cashier, device },
  goods,
  buyer,
  at,
  count
}: Receipt) {
  const lines = goods.map(([what, cents, quantity = 1]) => ({
    what,
    price: cents / 100,
    quantity,
    total: Math.round(cents * quantity)
  }));
  const total = lines.reduce((sum, line) => sum + line.total, 0) / 100;
  const time = new Date(at).toLocaleString('de-DE', {
    timeZone: 'Europe/Belgrade',
    dateStyle: 'medium',
    timeStyle: 'medium'
  });
  return [
    titled(' ФИСКАЛНИ РАЧУН ', '='),
    ...[tin, name, ...address].map(centred),
    between('Касир:', cashier),
    ...(buyer ? [between('ИД купца:', buyer)] : []),
    titled('ПРОМЕТ ПРОДАЈА', '-'),
    'Артикли',
    '='.repeat(width),
    'Назив   Цена         Кол.         Укупно',
    ...lines.flatMap((line) => [
      ...(`${line.what} (Ђ)`.match(/.{1,40}/g) ?? []),
      written(line.price).padStart(13) +
        written(line.quantity, 0).padStart(11) +
        written(line.total / 100).padStart(16)
    ]),
    '-'.repeat(width),
    between('Укупан износ:', written(total)),
    between('Платна картица:', written(total)),
    '='.repeat(width),
    'Ознака       Име      Стопа        Порез',
    `Ђ           О-ПДВ   20,00%${written(Math.round((total * 100) / 6) / 100).padStart(14)}`,
    '-'.repeat(width),
    between('Укупан износ пореза:', written(Math.round((total * 100) / 6) / 100)),
    '='.repeat(width),
    between('ПФР време:', time.replace(', ', '. ')),
    `ПФР број рачуна: ${device}-${device}-${count}`,
    between('Бројач рачуна:', `${count - 40}/${count}ПП`),
    '='.repeat(width),
    titled(' КРАЈ ФИСКАЛНОГ РАЧУНА ', '=')
  ].join('\n');
}
