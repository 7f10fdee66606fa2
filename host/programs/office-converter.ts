import { dirname } from 'node:path';
import { runToEnd } from '#documents/conversion/run-program.ts';
import { extractHelperJson } from './helper-json.ts';
import { officeCommand } from './helper-commands.ts';

const conversionTimeoutMs = 3 * 60 * 1000;

export class ConversionError extends Error {
  readonly code: string | null;

  constructor(message: string, code: string | null) {
    super(message);
    this.code = code;
  }
}

type Order = [option: string, input: string, output?: string];

/** Runs one conversion and answers what the converter says about it. */
export async function runOfficeConverter(order: Order, language?: string): Promise<Record<string, unknown>> {
  const command = officeCommand();
  const [program, ...first] = command;
  const args = order.filter((part) => part !== undefined);
  const { code, stdout, stderr } = await runToEnd(program!, [...first, ...args], {
    cwd: dirname(command.at(-1)!),
    env: language ? { VELMORA_LANGUAGE: language } : {},
    timeoutMs: conversionTimeoutMs
  });
  const answer = extractHelperJson(stdout.toString()) as Record<string, unknown> | null;
  if (code === 0 && answer) return answer;
  throw new ConversionError(
    String(answer?.message ?? (stderr.trim() || 'The converter gave no answer')),
    typeof answer?.code === 'string' ? answer.code : null
  );
}
