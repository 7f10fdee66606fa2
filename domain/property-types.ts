/** Kinds of documents that a portfolio can begin with. Their names and labels stand in papers of these languages. */
const lines = (...texts: string[]) => texts.join('\n');

const validity = [
  {
    key: 'valid_from',
    data_type: 'date',
    labelsText: lines('Valid from', 'Fecha de inicio', 'Gültig ab', 'Važi od', 'Velja od')
  },
  {
    key: 'valid_until',
    data_type: 'date',
    labelsText: lines(
      'Valid until',
      'Expiry date',
      'Fecha de vencimiento',
      'Gültig bis',
      'Važi do',
      'Velja do'
    )
  },
  {
    key: 'coverage',
    data_type: 'string',
    labelsText: lines('Coverage', 'Cobertura', 'Deckung', 'Pokriće', 'Kritje')
  }
] as const;

const renewal = {
  renewal_start_field: 'valid_from',
  renewal_expiry_field: 'valid_until',
  renewal_coverage_field: 'coverage',
  keypoints: validity
} as const;

export const typeTemplates = [
  {
    key: 'insurance',
    aliasesText: lines(
      'Insurance policy',
      'Poliza de seguro',
      'Póliza de seguro',
      'Versicherungspolice',
      'Polisa osiguranja',
      'Zavarovalna polica'
    ),
    ...renewal
  },
  {
    key: 'energy',
    aliasesText: lines(
      'Energy certificate',
      'Certificado energetico',
      'Certificado energético',
      'Energieausweis',
      'Energetski sertifikat',
      'Energetska izkaznica'
    ),
    ...renewal
  }
] as const;
