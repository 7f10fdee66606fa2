import type { SigningErrorCode, SigningStage } from '#contract/signer.ts';

/** What stopped a signing or a renewal: the code is for the caller's texts, the stage for whoever looks into it. */
export class SigningFailure extends Error {
  readonly code: SigningErrorCode;
  readonly stage: SigningStage;

  constructor(code: SigningErrorCode, stage: SigningStage, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
    this.stage = stage;
  }
}

/** Runs one stage of the work; what it throws and isn't yet a known failure gets this stage's code. */
export async function inStage<Result>(
  stage: SigningStage,
  code: SigningErrorCode,
  work: () => Result | Promise<Result>
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof SigningFailure) throw error;
    throw new SigningFailure(code, stage, error instanceof Error ? error.message : String(error), error);
  }
}
