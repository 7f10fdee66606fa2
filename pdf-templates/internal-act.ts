import { placeOf } from './content.ts';
import { documentFormats } from './formats.ts';
import type { Paper } from './paper.ts';
import { cells, nothing, padded, space, stack, text, type Piece } from './pieces.ts';
import { signatureBox } from './signature-place.ts';

export type InternalActOrder = {
  company: {
    name: string;
    pib: string;
    mb: string;
    address?: string | null;
    city?: string | null;
    zip?: string | null;
  };
  certificate: { CN: string; SerialNumber: string };
  personName: string;
  personPosition: string;
  actNumber: string;
  /** The last day of the certificate, "2027-03-01"; empty where it names none. */
  expiryDate: string;
};

const margin = 64;

/** The act always fits above it. */
export const internalActSignature = {
  page: 1,
  x: 595 - margin - signatureBox.width,
  y: 690,
  ...signatureBox
};

// A decision of a Serbian company, in Serbian whatever language the page speaks.
export const internalActTitle = 'Odluka o elektronskom potpisivanju arhivske građe';

/** By this decision a company says who signs its archive, and with which certificate. */
export function drawInternalAct(
  paper: Paper,
  { company, certificate, personName, personPosition, actNumber, expiryDate }: InternalActOrder
) {
  const { day } = documentFormats('sr');
  const size = 10;
  const { name, pib, mb } = company;
  // The Swedish form of a day is the one with which we calculate.
  const today = day(new Date().toLocaleDateString('sv-SE'));
  const article = (title: string, body: Piece) =>
    padded(stack([text(title, { size: 11, bold: true }), body], 5), { y: 16, bottom: 0 });
  const row = (label: string, value: string) =>
    cells([text(label, { size }), text(value, { size, bold: true })], {
      stroke: { color: '#9aa9ad' },
      padding: 7,
      widths: [150, 'rest']
    });

  const page = stack([
    text(name, { size: 11, bold: true, maxLines: 2 }),
    text([company.address, placeOf(company.zip ?? '', company.city ?? '')].filter(Boolean).join(', '), {
      size,
      maxLines: 2
    }),
    text([pib && `PIB ${pib}`, mb && `MB ${mb}`].filter(Boolean).join('   '), { size }),
    space(14),
    text(`Broj ${actNumber}`, { size, maxLines: 1 }),
    text([company.city, today].filter(Boolean).join(', '), { size, maxLines: 1 }),
    space(30),
    text(internalActTitle, { size: 16, bold: true }),
    space(6),
    article(
      '1. Ovlašćeno lice',
      text(
        `Ovlašćuje se ${personName}, na radnom mestu: ${personPosition}, da elektronski potpisuje dokumente koje ${name} čuva u elektronskoj arhivi.`,
        { size, maxLines: 7 }
      )
    ),
    article(
      '2. Sertifikat',
      stack([
        text('Dokumenti se potpisuju kvalifikovanim sertifikatom:', { size }),
        space(6),
        row('Izdat na ime', certificate.CN),
        row('Serijski broj', certificate.SerialNumber),
        expiryDate ? row('Važi do', day(expiryDate)) : nothing
      ])
    ),
    article(
      '3. Važenje',
      text(
        'Odluka važi od dana potpisivanja do isteka sertifikata. Istekom sertifikata prestaje i ovo ovlašćenje, a ranije potpisani dokumenti ostaju važeći.',
        { size }
      )
    )
  ]);
  page(paper, paper.width - 2 * margin).draw(margin, margin);

  const { x, y, width } = internalActSignature;
  const signer = stack([
    text(personPosition, { size, maxLines: 1 }),
    text(personName, { size, bold: true, maxLines: 1 })
  ])(paper, width);
  signer.draw(x, y - signer.height - 6);
}
