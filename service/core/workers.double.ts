import { Refusal } from './refusal.ts';

/** What a thread may be asked to do, for tests. */
export const double = (value: number) => value * 2;
export const giveBack = ({ file }: { file: Uint8Array }) => ({ file, size: file.length });

export function refuse(reason: string): never {
  throw new Refusal(422, 'UNREADABLE', reason);
}

export function loseItself(): never {
  for (;;);
}

export const end = () => process.exit(1);
