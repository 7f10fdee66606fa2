import { serve } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateString } from '../validation.ts';
import { saveToSession } from '../viewer-session.ts';
import { askWhereToSave } from './save-file.ts';

const failures = {
  onInvalid: 'failed',
  onFailure: (error: NodeJS.ErrnoException) => (error.code === 'ENOSPC' ? 'full' : 'failed')
} as const;

export const saveViewerFile = serve('save-viewer-file', failures, async (payload) => {
  const id = validateString(payload.id, 'id', { maxLength: 64 });
  const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.pdf });

  return saveToSession(id, buffer, askWhereToSave);
});
