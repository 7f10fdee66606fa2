import { hash, hashSync, verify } from '@node-rs/argon2';

/** Takes as long as a real check, so that the time of an answer doesn't tell which accounts exist. */
const nobody = hashSync('nobody has this password');

export const hashPassword = (password: string) => hash(password);

export async function isPassword(storedHash: string | null | undefined, password: string) {
  const matches = await verify(storedHash ?? nobody, password);
  return Boolean(storedHash) && matches;
}
