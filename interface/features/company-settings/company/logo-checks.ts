import { isAxiosError } from 'axios';
import { logoLimits } from '#contract/company-settings.ts';

export type LogoErrorCode =
  'required' | 'empty' | 'format' | 'size' | 'invalid' | 'dimensions' | 'cancelled' | 'network' | 'upload';
type Size = { width: number; height: number };

/** What the editor can still make smaller. */
const source = { side: 16_384, pixels: 40_000_000 };

const isPositive = (value: number) => Number.isFinite(value) && value > 0;

/** With `source` for a picture that the editor makes smaller, else for the logo itself. */
export function validateLogoFile(
  file: Pick<File, 'size' | 'type'> | null | undefined,
  size?: Size,
  { source: isSource = false } = {}
): LogoErrorCode | undefined {
  if (!file) return 'required';
  if (!isPositive(file.size)) return 'empty';
  if (!logoLimits.types.some((type) => type === file.type.toLowerCase())) return 'format';
  if (file.size > logoLimits.bytes) return 'size';
  if (!size) return undefined;
  const { width, height } = size;
  if (!isPositive(width) || !isPositive(height)) return 'invalid';
  const limit = isSource ? source : { side: logoLimits.side, pixels: logoLimits.side ** 2 };
  return Math.max(width, height) > limit.side || width * height > limit.pixels ? 'dimensions' : undefined;
}

const byStatus: Partial<Record<number, LogoErrorCode>> = { 413: 'size', 415: 'format' };
/** The first that fits counts. Services without codes say it in words only. */
const byWords: [RegExp, LogoErrorCode][] = [
  [/5 mb|too large/, 'size'],
  [/only png|jpeg/, 'format'],
  [/dimension|4096/, 'dimensions'],
  [/empty/, 'empty'],
  [/logo image is required/, 'required'],
  [/valid image|processed|cannot (open|read) the logo/, 'invalid']
];

export function classifyLogoUploadError(failure: unknown): LogoErrorCode {
  if (!isAxiosError<{ error?: string } | undefined>(failure)) return 'upload';
  if (failure.code === 'ERR_CANCELED') return 'cancelled';
  const { response, message } = failure;
  if (!response) return 'network';
  const words = (response.data?.error ?? message).toLowerCase();
  return byStatus[response.status] ?? byWords.find(([pattern]) => pattern.test(words))?.[1] ?? 'upload';
}
