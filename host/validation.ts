import { realpathSync } from 'node:fs';
import { isAbsolute, relative, sep } from 'node:path';

/** The page sent something that the host doesn't take; the message names the field. */
export class ValidationError extends Error {}

const MiB = 1024 * 1024;
export const byteCaps = {
  generic: 100 * MiB,
  pdf: 200 * MiB,
  signature: 10 * MiB,
  office: 100 * MiB,
  image: 50 * MiB
};

type StringRules = { allowEmpty?: boolean; maxLength?: number; pattern?: RegExp };

export function validateString(
  value: unknown,
  name: string,
  { allowEmpty = false, maxLength = 4096, pattern }: StringRules = {}
): string {
  if (typeof value !== 'string') throw new ValidationError(`${name}: expected string, got ${typeof value}`);
  if (!value && !allowEmpty) throw new ValidationError(`${name}: empty string`);
  if (value.includes('\0')) throw new ValidationError(`${name}: contains null byte`);
  if (value.length > maxLength) {
    throw new ValidationError(`${name}: too long (${value.length} > ${maxLength})`);
  }
  if (pattern && !pattern.test(value)) throw new ValidationError(`${name}: pattern mismatch`);
  return value;
}

type NumberRules = { min?: number; max?: number; integer?: boolean };

export function validateNumber(
  value: unknown,
  name: string,
  { min = -Infinity, max = Infinity, integer = false }: NumberRules = {}
): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new ValidationError(`${name}: expected finite number`);
  }
  if (value < min) throw new ValidationError(`${name}: below min (${value} < ${min})`);
  if (value > max) throw new ValidationError(`${name}: above max (${value} > ${max})`);
  if (integer && !Number.isInteger(value)) throw new ValidationError(`${name}: expected integer`);
  return value;
}

type BufferRules = { maxBytes?: number; allowEmpty?: boolean };

export function toBoundedBuffer(
  value: unknown,
  name: string,
  { maxBytes = byteCaps.generic, allowEmpty = false }: BufferRules = {}
): Buffer {
  const buffer = toBuffer(value);
  if (!buffer) throw new ValidationError(`${name}: expected buffer-like`);
  if (!buffer.length && !allowEmpty) throw new ValidationError(`${name}: empty buffer`);
  if (buffer.length > maxBytes) {
    throw new ValidationError(`${name}: too large (${buffer.length} > ${maxBytes})`);
  }
  return buffer;
}

function toBuffer(value: unknown): Buffer | undefined {
  if (Buffer.isBuffer(value)) return value;
  if (value instanceof Uint8Array) return Buffer.from(value.buffer, value.byteOffset, value.byteLength);
  const serialised = (value as { data?: unknown } | null | undefined)?.data;
  if (Array.isArray(serialised)) return Buffer.from(serialised);
  if (Array.isArray(value)) return Buffer.from(value);
}

export function validateFileName(value: unknown, name: string): string {
  const fileName = validateString(value, name, { maxLength: 255 });
  if (fileName === '.' || fileName === '..') throw new ValidationError(`${name}: invalid file name`);
  if (/[/\\]/.test(fileName)) throw new ValidationError(`${name}: contains separator`);
  // eslint-disable-next-line no-control-regex
  if (/[\u0000-\u001f<>:"|?*]/.test(fileName)) throw new ValidationError(`${name}: invalid characters`);
  if (/[. ]$/.test(fileName)) throw new ValidationError(`${name}: trailing dot/space`);
  return fileName;
}

export function validatePayload(value: unknown): object {
  if (typeof value === 'object' && value !== null) return value;
  throw new ValidationError(`payload: expected object, got ${typeof value}`);
}

export function validateList(value: unknown, name: string, maxLength: number): unknown[] {
  if (!Array.isArray(value)) throw new ValidationError(`${name}: expected list`);
  if (value.length > maxLength) {
    throw new ValidationError(`${name}: too many (${value.length} > ${maxLength})`);
  }
  return value;
}

/** Answers the real path of an existing file: a link inside a root may lead out of it. */
export function validatePath(value: unknown, name: string, { root }: { root?: string } = {}): string {
  const path = validateString(value, name);
  if (!isAbsolute(path)) throw new ValidationError(`${name}: expected absolute path`);
  const real = realPath(path, name);
  if (root !== undefined && !isInside(realPath(root, name), real)) {
    throw new ValidationError(`${name}: outside the allowed folder`);
  }
  return real;
}

function realPath(path: string, name: string) {
  try {
    return realpathSync.native(path);
  } catch {
    throw new ValidationError(`${name}: no such file`);
  }
}

function isInside(folder: string, path: string) {
  const way = relative(folder, path);
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
