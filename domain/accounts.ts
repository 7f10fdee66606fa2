/** How user names, addresses and passwords of accounts look, for the page and the service alike. */

export const usernamePattern = '^[A-Za-z0-9._-]{3,32}$';
const addressPart = '[^\\s@<>(),;:"\\\\]+';
/**
 * One "@", a dot in what follows it, and none of the signs that separate addresses. The length is looked at first:
 * the time for the rest grows with its square.
 */
export const emailPattern = `^(?=.{1,254}$)${addressPart}@${addressPart}\\.${addressPart}$`;

export const isUsername = (text: string) => new RegExp(usernamePattern).test(text);
export const isEmail = (text: string) => new RegExp(emailPattern).test(text);

const minPasswordSigns = 8;
const maxPasswordBytes = 72;

/** What is wrong with a new password. Its length counts signs as people see them, its limit bytes as stored. */
export function findPasswordFault(password: string): 'tooShort' | 'tooLong' | undefined {
  if ([...password].length < minPasswordSigns) return 'tooShort';
  if (new TextEncoder().encode(password).length > maxPasswordBytes) return 'tooLong';
}

const plainLetters: Record<string, string> = { š: 's', č: 'c', ć: 'c', ž: 'z', đ: 'd' };

/** A person's name as a user name: "Đorđe Petrović" becomes "dorde_petrovic". */
export function nameSlug(name: string | null | undefined) {
  return (name ?? '')
    .toLowerCase()
    .replace(/[šđčćž]/g, (letter) => plainLetters[letter] ?? letter)
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 32);
}
