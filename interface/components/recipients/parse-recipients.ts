import type { MailPerson } from '#contract/email.ts';
import { isEmail } from '#domain/accounts.ts';

/** What people type or paste: addresses in a row, also as "Ana Kovač <ana@…>; petar@…". */
export function parseRecipients(text: string) {
  const valid: MailPerson[] = [];
  const invalid: string[] = [];
  for (const candidate of splitList(text).flatMap(splitAddresses)) {
    const person = readPerson(candidate);
    if (person) valid.push(person);
    else invalid.push(candidate);
  }
  return { valid, invalid };
}

/** A name in quotes may hold the signs that separate others. */
function splitList(text: string) {
  const parts = [''];
  let isQuoted = false;
  let isInAngles = false;
  for (const sign of text) {
    if (sign === '"') isQuoted = !isQuoted;
    else if (!isQuoted && sign === '<') isInAngles = true;
    else if (!isQuoted && sign === '>') isInAngles = false;
    if (!isQuoted && !isInAngles && /[,;\n\r]/.test(sign)) parts.push('');
    else parts[parts.length - 1] += sign;
  }
  return parts.map((part) => part.trim()).filter(Boolean);
}

function splitAddresses(part: string) {
  const words = part.split(/\s+/);
  return words.every(isEmail) ? words : [part];
}

function readPerson(text: string): MailPerson | undefined {
  const [, name = '', email = text] = /^([^<]*|\s*".*"\s*)<([^<>]*)>$/s.exec(text) ?? [];
  if (!isEmail(email.trim())) return;
  const plainName = name.trim().replace(/^"(.*)"$/s, '$1');
  return { email: email.trim(), name: plainName.replace(/\\(.)/g, '$1').trim() };
}

/** As a message's head has it; the service reads it back. */
export const writePerson = ({ name, email }: MailPerson) =>
  name ? `"${name.replace(/["\\]/g, '\\$&')}" <${email}>` : email;
