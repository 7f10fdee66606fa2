import type { DespatchDirection, DespatchDocKind } from '#domain/despatch.ts';
import { regionPath } from '#core/addresses.ts';

export const despatchAddresses = {
  list: (kind: DespatchDocKind, direction: DespatchDirection, adviceId?: string) =>
    regionPath(`/company/${kind === 'RECEIPT' ? 'prijemnice' : 'otpremnice'}/${direction}`) +
    (adviceId ? `?adviceId=${encodeURIComponent(adviceId)}` : ''),
  add: () => regionPath('/company/otpremnice/add'),
  edit: (draftId: string) => regionPath(`/company/otpremnice/edit/${draftId}`),
  addPaper: () => regionPath('/company/otpremnice/paper'),
  editPaper: (adviceId: string) => regionPath(`/company/otpremnice/paper/${adviceId}`)
};
