import type { ExemptionReason } from '#contract/reference.ts';

/** Articles of the tax law that free a delivery from VAT, by tax category. */
const reasonsByCategory: Record<string, [key: string, text: string][]> = {
  Z: [
    ['PDV-RS-24-1-1', 'Član 24. stav 1. tačka 1. – prevozne i ostale usluge povezane sa uvozom dobara'],
    ['PDV-RS-24-1-2', 'Član 24. stav 1. tačka 2. – dobra koja obveznik otprema u inostranstvo'],
    ['PDV-RS-24-1-3', 'Član 24. stav 1. tačka 3. – dobra koja inostrani primalac otprema u inostranstvo'],
    ['PDV-RS-24-1-5', 'Član 24. stav 1. tačka 5. – unos dobara u slobodnu zonu'],
    ['PDV-RS-24-1-8', 'Član 24. stav 1. tačka 8. – prevozne i ostale usluge u vezi sa izvozom i tranzitom']
  ],
  E: [
    ['PDV-RS-25-1', 'Član 25. stav 1. – promet novca i kapitala'],
    ['PDV-RS-25-2-1', 'Član 25. stav 2. tačka 1. – usluge osiguranja i reosiguranja'],
    ['PDV-RS-25-2-2', 'Član 25. stav 2. tačka 2. – promet i zakup zemljišta'],
    ['PDV-RS-25-2-3', 'Član 25. stav 2. tačka 3. – promet objekata, osim prvog prenosa'],
    ['PDV-RS-25-2-4', 'Član 25. stav 2. tačka 4. – zakup stanova za stambene potrebe'],
    ['PDV-RS-25-2-7', 'Član 25. stav 2. tačka 7. – usluge zdravstvenih ustanova'],
    ['PDV-RS-25-2-13', 'Član 25. stav 2. tačka 13. – usluge obrazovanja']
  ],
  O: [
    ['PDV-RS-11', 'Član 11. – mesto prometa dobara je van Republike Srbije'],
    ['PDV-RS-12-4', 'Član 12. stav 4. – mesto prometa usluga je sedište inostranog primaoca']
  ],
  OE: [
    ['PDV-RS-3', 'Član 3. – nije predmet oporezivanja PDV'],
    ['PDV-RS-17-4-2', 'Član 17. stav 4. tačka 2. – iznosi naplaćeni u ime i za račun drugog']
  ],
  R: [['PDV-RS-6-1-1', 'Član 6. stav 1. tačka 1. – prenos celokupne ili dela imovine']],
  SS: [
    ['PDV-RS-33', 'Član 33. – mali obveznik'],
    ['PDV-RS-35', 'Član 35. – turistička agencija'],
    ['PDV-RS-36', 'Član 36. – polovna dobra, umetnička i kolekcionarska dela i antikviteti']
  ],
  K: [['VATEX-EU-IC', 'Isporuka unutar Evropske unije – član 138. Direktive 2006/112/EZ']],
  N: [['PDV-RS-N', 'Anuliranje']]
};

export const exemptionReasons: ExemptionReason[] = Object.entries(reasonsByCategory).flatMap(
  ([Category, reasons]) =>
    reasons.map(([Key, Text]) => ({ Key, Category, Text, ActiveFrom: '2022-05-01', ActiveTo: null }))
);
