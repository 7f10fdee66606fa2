import * as pki from 'pkijs';
import { objectIds } from './object-ids.ts';

/** What an authority says about the time in a stamp. Fails for any other signed message. */
export function readTimestampInfo({ encapContentInfo }: pki.SignedData): pki.TSTInfo {
  if (encapContentInfo.eContentType !== objectIds.timestampInfo || !encapContentInfo.eContent) {
    throw new Error('not a time-stamp');
  }
  return pki.TSTInfo.fromBER(encapContentInfo.eContent.getValue());
}
