export type UnreadableReason =
  'encrypted' | 'damaged' | 'unsupported' | 'too-large' | 'too-slow' | 'no-program';

/** Why a document gives no text. */
export class Unreadable extends Error {
  readonly reason: UnreadableReason;

  constructor(reason: UnreadableReason, detail: string = reason) {
    super(detail);
    this.reason = reason;
  }
}
