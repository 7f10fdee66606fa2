import { hash, hashSync, verify } from '@node-rs/argon2';
import { Places } from '../core/places.ts';

/** Takes as long as a real check, so that the time of an answer doesn't tell which accounts exist. */
const nobody = hashSync('nobody has this password');

/** The system's threads that do this read files, too: however many people come at once, some stay free. */
const places = new Places(4);

export const hashPassword = (password: string) => places.take(() => hash(password));

export async function isPassword(storedHash: string | null | undefined, password: string) {
  const matches = await places.take(() => verify(storedHash ?? nobody, password));
  return Boolean(storedHash) && matches;
}
