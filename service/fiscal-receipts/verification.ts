import { toCents } from '#domain/money.ts';

/** What the QR code of a receipt says by itself. */
export type VerifiedFacts = {
  pfr_number: string;
  /** In cents; negative where money came back. */
  total_amount: number;
  issued_at: string;
  buyer_raw: string;
  /** Proformas and trainings look like receipts, too. */
  is_fiscal: boolean;
};

/** How much stands before the buyer: numbers, amount, time and kind, each in its place. */
const headLength = 44;
const fiscalKinds = [0, 2, 4];
const refund = 1;

/**
 * Reads the address in a receipt's QR code, which holds the receipt's facts and their signature as one text. Nobody is
 * asked: the code is enough. Answers nothing for other codes, such as that of a loyalty card.
 */
export function readVerificationAddress(address: string): VerifiedFacts | undefined {
  const sealed = URL.canParse(address) ? new URL(address).searchParams.get('vl') : null;
  // Some devices leave the plus signs of Base64 as they are, which an address reads as blanks.
  const bytes = Buffer.from(sealed?.replaceAll(' ', '+') ?? '', 'base64');
  if (bytes.length < headLength) return;
  const text = (from: number, to: number) => bytes.toString('latin1', from, to);
  const [device, signer] = [text(1, 9), text(9, 17)];
  const time = Number(bytes.readBigUInt64BE(33));
  if (!/^[A-Z0-9]{8}$/.test(device) || !/^[A-Z0-9]{8}$/.test(signer) || time > 8e15) return;
  const amount = toCents({ units: bytes.readBigUInt64LE(25), scale: 4 });
  return {
    pfr_number: `${device}-${signer}-${bytes.readUInt32LE(17)}`,
    total_amount: bytes[42] === refund ? -amount : amount,
    issued_at: new Date(time).toISOString(),
    buyer_raw: text(headLength, headLength + bytes[43]!),
    is_fiscal: fiscalKinds.includes(bytes[41]!)
  };
}

/** Writes such an address, for samples and tests. */
export function writeVerificationAddress(
  {
    pfr_number: number,
    total_amount: total,
    issued_at: at,
    buyer_raw: buyer
  }: Omit<VerifiedFacts, 'is_fiscal'>,
  kind = 0
) {
  const [device = '', signer = '', count = ''] = number.split('-');
  const bytes = Buffer.alloc(headLength + buyer.length + 32);
  bytes[0] = 3;
  bytes.write(device + signer, 1, 'latin1');
  bytes.writeUInt32LE(Number(count), 17);
  bytes.writeUInt32LE(Number(count), 21);
  bytes.writeBigUInt64LE(BigInt(Math.abs(total)) * 100n, 25);
  bytes.writeBigUInt64BE(BigInt(Date.parse(at)), 33);
  bytes[41] = kind;
  bytes[42] = total < 0 ? refund : 0;
  bytes[43] = buyer.length;
  bytes.write(buyer, headLength, 'latin1');
  return `https://provera.example/v/?vl=${encodeURIComponent(bytes.toString('base64'))}`;
}
