/** Who asked the user to look at a document, and why; shown beside the opened document. */
export type DocumentPing = {
  nodeId: string;
  companyId: string;
  actorId: string;
  actorName: string;
  message: string;
  pingedAt: string | null;
  /** When it was handed over. */
  capturedAt: number;
};
