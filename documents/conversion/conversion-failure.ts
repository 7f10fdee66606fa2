import type { OfficeErrorCode } from '#contract/office.ts';

/** The code tells the caller what can be done; the message is for people. */
export class ConversionFailure extends Error {
  readonly code: OfficeErrorCode;

  constructor(code: OfficeErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
