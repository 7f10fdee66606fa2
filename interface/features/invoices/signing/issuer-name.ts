/** Who issued a certificate: the common name in the issuer's text, else the whole text. */
export const issuerName = (issuer: string) => /CN=([^,;]*)/.exec(issuer)?.[1]?.trim() ?? issuer;
