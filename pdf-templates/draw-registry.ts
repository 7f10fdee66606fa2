import { ink } from './colors.ts';
import type { Fact } from './content.ts';
import { Pages } from './pages.ts';
import type { Paper, Stroke } from './paper.ts';
import { columns, nothing, padded, rule, space, stack, text, type Piece, type Placed } from './pieces.ts';
import type { RegistryContent } from './registry-record.ts';
import { documentWords } from './words.ts';

const margin = 36;
const size = 8;
const columnGap = 6;
const leading = 1.3;
const headLine: Stroke = { color: ink, width: 1 };
const rowLine: Stroke = { color: '#cfdadc' };
/** A longer entry goes on in further rows, so that it can go on on the next page. */
const maxRowLines = 8;

/** A paper of the archive: a long table on lying pages, signed at its end. */
export function drawRegistry(paper: Paper, content: RegistryContent) {
  const pages = new Pages(paper, {
    left: margin,
    right: margin,
    tops: [margin, 30],
    bottom: 40,
    continued: padded(
      columns([
        text([content.title, content.subtitle].filter(Boolean).join(' · '), {
          size,
          bold: true,
          maxLines: 1
        }),
        text(content.company.name, { size, align: 'right', maxLines: 1 })
      ]),
      { bottom: 8 }
    ),
    paint: () => {}
  });
  const placeFacts = (facts: Fact[]) => {
    for (const piece of facts.flatMap((fact) => linesOf(paper, pages.width, fact))) pages.place(piece);
  };

  pages.place(
    stack([
      text(content.company.name, { size: 10, bold: true }),
      ...content.company.lines.map((line) => text(line, { size })),
      space(16),
      text(content.title, { size: 15, bold: true }),
      text(content.subtitle, { size: 10 })
    ])
  );
  placeFacts(content.opening);

  const widths = content.columns.map(({ width }) => width);
  const titles = content.columns.map(({ title }) => title);
  const signature = signatureOf(content);
  const { height } = signature(paper, pages.width);
  pages.placeTable(
    {
      head: layRow(titles, widths, headLine)(paper, pages.width),
      rows: layEntries(paper, pages.width, content.rows, widths)
    },
    { sums: height, all: height },
    12
  );
  placeFacts(content.closing);
  pages.place(signature);

  const { count } = paper.document.bufferedPageRange();
  for (let page = 0; page < count; page += 1) {
    paper.document.switchToPage(page);
    const number = text(`${documentWords.sr.page} ${page + 1} / ${count}`, { size, align: 'right' });
    number(paper, pages.width).draw(margin, paper.height - 30);
  }
}

type Widths = (number | 'rest')[];

const layRow = (cells: string[], widths: Widths, line?: Stroke): Piece =>
  stack([
    padded(
      columns(
        cells.map((cell) => text(cell, { size, bold: line === headLine, leading })),
        { gap: columnGap, widths }
      ),
      { y: 2.5, bottom: line ? 2.5 : 0 }
    ),
    line ? rule(line) : nothing
  ]);

/** A year may have ten thousand entries, so each is laid out when its turn comes. */
function* layEntries(paper: Paper, width: number, entries: string[][], widths: Widths) {
  for (const cells of entries) yield* layEntry(paper, width, cells, widths);
}

function layEntry(paper: Paper, width: number, cells: string[], widths: Widths): Placed[] {
  const whole = layRow(cells, widths, rowLine)(paper, width);
  if (whole.height < size * leading * (maxRowLines + 1)) return [whole];

  const free = widths.reduce<number>((rest, own) => rest - (own === 'rest' ? 0 : own) - columnGap, width);
  const lines = cells.map((cell, index) => {
    const own = widths[index]!;
    return paper.wrap(cell, own === 'rest' ? free + columnGap : own, { size });
  });
  const parts = Math.ceil(Math.max(...lines.map(({ length }) => length)) / maxRowLines);
  return Array.from({ length: parts }, (_, part) => {
    const texts = lines.map((all) => all.slice(part * maxRowLines, (part + 1) * maxRowLines).join('\n'));
    return layRow(texts, widths, part === parts - 1 ? rowLine : undefined)(paper, width);
  });
}

/** A remark may be longer than a page, so its lines are placed one by one. */
function linesOf(paper: Paper, width: number, { label, value }: Fact): Piece[] {
  const lines = paper.wrap(`${label}: ${value}`, width, { size: 10 });
  return lines.map((line, index) => padded(text(line, { size: 10 }), { y: index ? 0 : 6, bottom: 0 }));
}

const signatureOf = ({ placeAndDay, signer }: RegistryContent): Piece =>
  padded(
    columns(
      [
        text(placeAndDay, { size: 10 }),
        stack([space(36), rule({ color: ink }), space(4), text(signer, { size: 10, align: 'center' })])
      ],
      { widths: ['rest', 200] }
    ),
    { y: 12, bottom: 0 }
  );
