import { readFile } from 'node:fs/promises';
import type {
  RetimestampBatchResult,
  RetimestampResult,
  SignerInput,
  TimestampRelay
} from '#contract/signer.ts';
import { saveResult } from './save-result.ts';
import { appendSignature } from './signature-field.ts';
import { inStage, SigningFailure } from './signing-failure.ts';
import { requestTimestamp } from './time-stamp.ts';

const largestBatch = 5000;
/** Enough to use the time in which the authority answers, few enough to keep large files out of memory. */
const atOnce = 4;
/** An authority that couldn't be asked this often in a row won't answer for the other files either. */
const mostOutages = 5;

export async function reTimestamp({
  inputPath,
  outputPath,
  relay
}: SignerInput['re-timestamp']): Promise<RetimestampResult> {
  try {
    return { Success: true, Path: await renew(inputPath, relay, outputPath), Message: '' };
  } catch (error) {
    return failed(error);
  }
}

/** Each file is renewed for itself; only an authority that can't be asked at all ends the batch early. */
export async function reTimestampBatch({
  filePaths,
  relay
}: SignerInput['re-timestamp-batch']): Promise<RetimestampBatchResult> {
  if (filePaths.length > largestBatch) {
    return { Success: false, Message: `A batch holds at most ${largestBatch} files` };
  }
  const results: RetimestampResult[] = [];
  let outages = 0;
  let lastOutage: unknown;
  let next = 0;
  const work = async () => {
    while (next < filePaths.length) {
      const index = next++;
      try {
        if (outages >= mostOutages) throw lastOutage;
        results[index] = { Success: true, Path: await renew(filePaths[index]!, relay), Message: '' };
        outages = 0;
      } catch (error) {
        if (isOutage(error)) {
          outages += 1;
          lastOutage = error;
        }
        results[index] = failed(error);
      }
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));

  return {
    Success: results.every((result) => result.Success),
    Message: results.find((result) => !result.Success)?.Message ?? '',
    Results: results.map((result, index) => ({ Input: filePaths[index]!, ...result }))
  };
}

async function renew(inputPath: string, relay: TimestampRelay, outputPath?: string | null) {
  const pdf = await inStage('input', 'SIGN_FAILED', () => readFile(inputPath));
  const stamped = await appendSignature(pdf, { kind: 'timestamp' }, (content) =>
    requestTimestamp(content, relay)
  );
  return saveResult(stamped, inputPath, outputPath);
}

const failed = (error: unknown): RetimestampResult => ({
  Success: false,
  Path: '',
  Message: error instanceof Error ? error.message : String(error),
  ErrorCode: error instanceof SigningFailure ? error.code : 'SIGN_FAILED'
});

const isOutage = (error: unknown) =>
  error instanceof SigningFailure &&
  (error.code === 'TSA_UNREACHABLE' || error.code === 'TSA_RELAY_SESSION_UNAVAILABLE');
