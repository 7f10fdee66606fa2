import { serve } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateString } from '../validation.ts';
import { saveToSession } from '../viewer-session.ts';

export const saveViewerFile = serve('save-viewer-file', { onInvalid: 'failed' }, async (payload) => {
  const id = validateString(payload.id, 'id', { maxLength: 64 });
  const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.pdf });

  return saveToSession(id, buffer);
});
