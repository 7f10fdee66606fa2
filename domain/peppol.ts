import { isValidTaxIdentifier, normalizeTaxIdentifier } from './company-identifiers.ts';

/** How the network names a company: a number, and the list in which it stands. */
export type Participant = { scheme: string; id: string };

/** By country, the list of its tax numbers. */
const taxSchemes: Record<string, string> = {
  AT: '9914',
  BA: '9924',
  BE: '9925',
  BG: '9926',
  CY: '9928',
  CZ: '9929',
  DE: '9930',
  EE: '9931',
  ES: '9920',
  FR: '9957',
  GR: '9933',
  HR: '9934',
  HU: '9910',
  IE: '9935',
  IT: '0211',
  LT: '9937',
  LU: '9938',
  LV: '9939',
  ME: '9941',
  MK: '9942',
  MT: '9943',
  NL: '9944',
  PL: '9945',
  PT: '9946',
  RO: '9947',
  RS: '9948',
  SE: '9955',
  SI: '9949',
  SK: '9950'
};

/** Lists that countries prefer to their tax numbers, under their own names, and the one that all share. */
const otherSchemes = [
  { code: '0088', country: '', name: 'GLN', form: /^\d{13}$/ },
  { code: '0208', country: 'BE', name: 'KBO/BCE', form: /^[01]\d{9}$/ },
  { code: '0204', country: 'DE', name: 'Leitweg-ID', form: /^\d{2,12}(-[A-Z0-9]{1,30})?-\d{2}$/ },
  { code: '0184', country: 'DK', name: 'CVR', form: /^(DK)?\d{8}$/ },
  { code: '0216', country: 'FI', name: 'OVT', form: /^0037\d{8}[A-Z0-9]{0,5}$/ },
  { code: '0009', country: 'FR', name: 'SIRET', form: /^\d{14}$/ },
  { code: '0106', country: 'NL', name: 'KVK', form: /^\d{8}$/ },
  { code: '0192', country: 'NO', name: 'Organisasjonsnummer', form: /^\d{9}$/ },
  { code: '0007', country: 'SE', name: 'Organisationsnummer', form: /^\d{10}$/ }
];

/** The lists of which receivers' numbers are; those without a name hold the tax numbers of their country. */
export const participantSchemes: { code: string; country: string; name: string }[] = [
  ...Object.entries(taxSchemes).map(([country, code]) => ({ code, country, name: '' })),
  ...otherSchemes
];

const taxCountryOf = (scheme: string) => Object.entries(taxSchemes).find(([, code]) => code === scheme)?.[0];

/** The same number however it was typed, or nothing where there can be no such number. */
export function readParticipant({ scheme, id }: Participant): Participant | undefined {
  const country = taxCountryOf(scheme);
  if (country) {
    const number = normalizeTaxIdentifier(id, country);
    return isValidTaxIdentifier(number, country) ? { scheme, id: number } : undefined;
  }
  const number = id.toUpperCase().replace(/\s/g, '');
  const known = otherSchemes.find(({ code }) => code === scheme);
  return known?.form.test(number) ? { scheme, id: number } : undefined;
}

/** A company by its tax number. */
export const taxParticipant = (country: string, pib: string) =>
  readParticipant({ scheme: taxSchemes[country] ?? '', id: pib });

/** Under which numbers a company can take part: only those that are certainly its own. */
export const ownParticipants = ({ country, pib, mb }: { country: string; pib: string; mb: string }) =>
  [
    taxParticipant(country, pib),
    ...otherSchemes
      .filter((other) => other.country === country)
      .map(({ code }) => readParticipant({ scheme: code, id: mb }))
  ].filter((participant) => participant !== undefined);

/**
 * What a document goes through. Sent: "queued" and "sending" until the receiver's side has it ("delivered"), who may
 * answer ("accepted", "rejected"). Received: "received" until it is in the import of incoming invoices ("processed").
 */
export const peppolDocumentStatuses = [
  'queued',
  'sending',
  'delivered',
  'accepted',
  'rejected',
  'received',
  'processed',
  'failed'
] as const;
export type PeppolDocumentStatus = (typeof peppolDocumentStatuses)[number];

/** Only what has failed is tried again; a rejected invoice is corrected by a credit note. */
export const canRetry = (status: PeppolDocumentStatus) => status === 'failed';
/** Whether the network may have news of it. */
export const canRefresh = (status: PeppolDocumentStatus) =>
  status === 'queued' || status === 'sending' || status === 'delivered';
