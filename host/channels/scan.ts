import { buildScannedPdf, storeScannedImage } from '../scanned-files.ts';
import { isScanningEnabled, scanPage } from '../scanner.ts';
import { serve } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateList, validateNumber, validateString } from '../validation.ts';

export const scan = serve('scan', { onInvalid: 'failed' }, async (payload) => {
  if (!isScanningEnabled) return 'disabled';
  const request = {
    deviceName: validateString(payload.deviceName, 'deviceName', { maxLength: 256 }),
    dpi: validateNumber(payload.dpi, 'dpi', { min: 50, max: 4800, integer: true }),
    format: validateString(payload.format, 'format', { maxLength: 16, pattern: /^[a-z\d]+$/i }),
    mode: validateString(payload.mode, 'mode', { maxLength: 32, pattern: /^[a-z]+$/i })
  };

  return storeScannedImage(await scanPage(request));
});

export const saveScannedPdf = serve('save-scanned-pdf', { onInvalid: 'failed' }, async (payload) => {
  if (!isScanningEnabled) return 'disabled';
  const images = validateList(payload, 'files', 500).map((image, index) =>
    toBoundedBuffer(image, `files[${index}]`, { maxBytes: byteCaps.image })
  );

  return buildScannedPdf(images);
});
