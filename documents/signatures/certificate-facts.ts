import type { X509Certificate } from 'node:crypto';
import type { DateTimeText } from '#contract/signer.ts';

/** What every listing says of a certificate. */
export function certificateFacts(certificate: X509Certificate) {
  return {
    CN: subjectPart(certificate, 'CN'),
    Subject: oneLine(certificate.subject),
    Issuer: oneLine(certificate.issuer),
    SerialNumber: certificate.serialNumber,
    ValidFrom: dateTimeText(certificate.validFromDate),
    ValidTo: dateTimeText(certificate.validToDate)
  };
}

export function subjectPart(certificate: X509Certificate, part: 'CN' | 'O'): string {
  const value: string | string[] | undefined = certificate.toLegacyObject().subject?.[part];
  return (Array.isArray(value) ? value.at(-1) : value) ?? '';
}

/** In the machine's own time, because screens show date and time as they stand and drop the offset. */
export function dateTimeText(date: Date): DateTimeText {
  const offset = -date.getTimezoneOffset();
  const local = new Date(date.getTime() + offset * 60_000).toISOString().slice(0, 19);
  const hours = String(Math.floor(Math.abs(offset) / 60)).padStart(2, '0');
  const minutes = String(Math.abs(offset) % 60).padStart(2, '0');
  return `${local}${offset < 0 ? '-' : '+'}${hours}:${minutes}`;
}

/** For people: without the escapes that guard commas and the like inside a name. */
const oneLine = (name: string) => name.replaceAll('\n', ', ').replace(/\\(.)/g, '$1');
