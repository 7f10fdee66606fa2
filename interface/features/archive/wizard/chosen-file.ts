/**
 * Formats the size of a chosen file, recognises a PDF by its type or its name, and cuts the time
 * out of a certificate's end, without keeping any state.
 */
const megabyte = 1024 * 1024;

export const fileSize = (bytes: number) =>
  bytes < megabyte ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / megabyte).toFixed(1)} MB`;

export const isPdf = ({ name, type }: File) => type === 'application/pdf' || /\.pdf$/i.test(name);

/** "2027-03-01T10:20:30+01:00" as it stands on the certificate: 2027-03-01 10:20:30, whatever zone follows. */
export function certificateEnd(validTo: string) {
  // A text of another shape gives an empty string and no error.
  const [, day, time] = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d:\d\d)/.exec(validTo) ?? [];
  return day && time ? `${day} ${time}` : '';
}
