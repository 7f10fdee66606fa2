const name = 'Velmora account delivery';

type Options = { invoiceArtifact?: string };
type Link = {
  id?: string;
  name: string;
  is_active: boolean;
  has_password?: boolean;
  expires_at?: string | null;
  max_views?: number | null;
  invoice_artifact?: string | null;
  allow_download: boolean;
  watermark: boolean;
};

const targets: Record<string, 'node_id' | 'document_id' | 'invoice_id'> = {
  node: 'node_id',
  document: 'document_id',
  invoice: 'invoice_id'
};

/** What a link is made of by which the accountant opens a delivered document. */
export function buildAccountDeliveryShareLink(
  kind: string,
  id?: string | number,
  { invoiceArtifact }: Options = {}
) {
  const target = targets[kind];
  return {
    ...(target && { [target]: String(id ?? '') }),
    allow_download: true,
    watermark: false,
    name,
    ...(kind === 'invoice' && invoiceArtifact && { invoice_artifact: invoiceArtifact })
  };
}

/** Such links are all called the same, so whoever opens one is told the name of its file. */
export const isAccountDelivery = (link: { name: string }) => link.name === name;

/** A link that was made for another delivery serves again, as long as nothing ends or narrows it. */
export function isReusableAccountDeliveryLink(link: Link, invoiceArtifact = '') {
  const artifact = (link.invoice_artifact ?? 'auto').toLowerCase();
  return Boolean(
    link.id &&
    isAccountDelivery(link) &&
    link.is_active &&
    !link.has_password &&
    !link.expires_at &&
    (link.max_views ?? null) === null &&
    (!invoiceArtifact || artifact === 'auto' || artifact === invoiceArtifact) &&
    link.allow_download &&
    !link.watermark
  );
}
