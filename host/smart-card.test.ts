import { expect, test, vi } from 'vitest';
import { readSmartCardCertificate } from './smart-card.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

/** A card whose file holds so many bytes; reading past its end answers 0x6282. */
function card(length: number) {
  const file = Buffer.from(Array.from({ length }, (_, at) => at % 251));
  return {
    transmit: vi.fn(async (command: Buffer) => {
      const data = file.subarray(command.readUInt16BE(2), command.readUInt16BE(2) + command[4]!);
      return Buffer.concat([data, Buffer.from(data.length < 255 ? [0x62, 0x82] : [0x90, 0x00])]);
    }),
    hex: file.toString('hex')
  };
}

test.each([
  [100, 1],
  [510, 3],
  [700, 3]
])('a file of %i bytes takes %i reads', async (length, reads) => {
  const reader = card(length);
  expect(await readSmartCardCertificate(reader, 1)).toBe(reader.hex);
  expect(reader.transmit).toHaveBeenCalledTimes(reads);
});

test.each([
  ['a refusal of the card', async () => Buffer.from([0x6a, 0x02]), 'Smart Card Error: SW1=6a, SW2=2'],
  ['a broken connection', () => Promise.reject('gone'), 'Transmission Error: gone']
])('%s is told', async (_case, transmit, message) => {
  await expect(readSmartCardCertificate({ transmit }, 1)).rejects.toThrow(message);
});
