type ConversionCode = 'OFFICE_OPERATION_UNAVAILABLE' | 'OFFICE_ENGINE_MISSING' | 'OFFICE_CONVERSION_FAILED';

/** The code tells the caller what can be done; the message is for people. */
export class ConversionFailure extends Error {
  readonly code: ConversionCode;

  constructor(code: ConversionCode, message: string) {
    super(message);
    this.code = code;
  }
}
