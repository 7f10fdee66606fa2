type IncomingDocument = { direction?: string | null; status?: string | { type?: string | null } | null };

/** Another company has sent it, and nobody here has said anything to it yet. */
export function isIncomingReceived(
  { direction: ownDirection, status }: IncomingDocument,
  direction = ownDirection
) {
  const word = typeof status === 'string' ? status : status?.type;
  return direction?.trim().toUpperCase() === 'IN' && word?.trim().toLowerCase() === 'received';
}
