import { handOut, validateNewWorkingPath, validateWorkingCopy, whileUsed } from '../handed-out-paths.ts';
import { runSigner } from '../programs/signer.ts';
import { serve } from '../serve.ts';
import { timestampRelayArgs } from '../timestamp-relay.ts';
import { validateList } from '../validation.ts';

const invalid = { Success: false, Path: '', Message: 'invalid input' };
const hour = 60 * 60 * 1000;

export const reTimestamp = serve(
  're-timestamp',
  {
    onInvalid: invalid,
    onFailure: ({ message }) => ({ ...invalid, Message: message }),
    failureText: 're-timestamp failed:'
  },
  async (payload) => {
    const inputPath = validateWorkingCopy(payload.inputPath, 'inputPath');
    const outputPath = payload.outputPath ? validateNewWorkingPath(payload.outputPath, 'outputPath') : null;

    const result = await whileUsed([inputPath], async () => {
      const relay = await timestampRelayArgs(true);
      return runSigner('re-timestamp', { inputPath, outputPath, relay });
    });
    if (result.Success) handOut(result.Path);
    return result;
  }
);

export const reTimestampBatch = serve(
  're-timestamp-batch',
  {
    onInvalid: { Success: false, Message: 'invalid input' },
    onFailure: ({ message }) => ({ Success: false, Message: message }),
    failureText: 're-timestamp-batch failed:'
  },
  async (payload) => {
    const filePaths = validateList(payload.filePaths, 'filePaths', 5000).map((path, index) =>
      validateWorkingCopy(path, `filePaths[${index}]`)
    );

    const result = await whileUsed(filePaths, async () => {
      const relay = await timestampRelayArgs(true);
      return runSigner('re-timestamp-batch', { filePaths, relay }, hour);
    });
    for (const { Success, Path } of result.Results ?? []) if (Success) handOut(Path);
    return result;
  }
);
