import {
  channels,
  type AnswerOf,
  type CallName,
  type CallOutcome,
  type NoticeName,
  type PayloadOf,
  type RequestName
} from '#contract/bridge.ts';
import { ipcMain, type IpcMainEvent, type IpcMainInvokeEvent } from './electron.ts';
import { isFromMainWindow } from './main-window.ts';
import { validatePayload, ValidationError } from './validation.ts';

/** Nothing that the page sends has its type until a validator has seen it. */
type Unchecked<Payload> = Payload extends readonly unknown[]
  ? unknown
  : Payload extends object
    ? { readonly [Field in keyof Payload]?: unknown }
    : unknown;

/** A channel with its handler, ready to be opened. */
export type Served<Name> = { channel: Name; open(): void };

type FailureAnswers<Answer> = {
  /** The answer to input that a validator refused. */
  onInvalid: Answer;
  /** The answer to any other failure, where it isn't the same. */
  onFailure?: (error: Error) => Answer;
  /** What the log says before such a failure. */
  failureText?: string;
};

/** Answers a request of the page exactly once, whatever happens in the handler. */
export function serve<Name extends RequestName>(
  channel: Name,
  { onInvalid, onFailure, failureText = `[${channel}] failed:` }: FailureAnswers<AnswerOf<Name>>,
  handle: (payload: Unchecked<PayloadOf<Name>>) => Promise<AnswerOf<Name>>
): Served<Name> {
  const answer = async (payload: unknown) => {
    try {
      return await handle(validatePayload(payload ?? {}) as Unchecked<PayloadOf<Name>>);
    } catch (error) {
      if (error instanceof ValidationError) {
        console.warn(`[${channel}] rejected: ${error.message}`);
        return onInvalid;
      }
      console.error(failureText, error);
      return onFailure ? onFailure(error as Error) : onInvalid;
    }
  };

  return {
    channel,
    open: () => {
      ipcMain.on(channel, async (event, payload: unknown, requestId: unknown) => {
        if (!isFromPage(channel, event)) return;
        const value = await answer(payload);
        // The window may be gone by now, and with it whoever asked.
        if (!event.sender.isDestroyed()) event.sender.send(channels[channel].replyChannel, value, requestId);
      });
    }
  };
}

/** Answers a call of the page; what the handler throws rejects the call with its message. */
export function serveCall<Name extends CallName>(
  channel: Name,
  handle: (payload: Unchecked<PayloadOf<Name>>) => Promise<AnswerOf<Name>>
): Served<Name> {
  return {
    channel,
    open: () => {
      ipcMain.handle(channel, async (event, payload: unknown): Promise<CallOutcome<AnswerOf<Name>>> => {
        if (!isFromPage(channel, event)) return { failure: 'Not allowed' };
        try {
          return { answer: await handle(validatePayload(payload ?? {}) as Unchecked<PayloadOf<Name>>) };
        } catch (error) {
          return { failure: error instanceof Error ? error.message : String(error) };
        }
      });
    }
  };
}

/** Takes a message that wants no answer. */
export function serveNotice<Name extends NoticeName>(
  channel: Name,
  isAllowedSender: (event: IpcMainEvent) => boolean,
  handle: (payload: Unchecked<PayloadOf<Name>>) => void | Promise<void>
): Served<Name> {
  return {
    channel,
    open: () => {
      ipcMain.on(channel, async (event, payload: unknown) => {
        if (!isAllowedSender(event)) return;
        try {
          await handle(validatePayload(payload ?? {}) as Unchecked<PayloadOf<Name>>);
        } catch (error) {
          console.error(`[${channel}] failed:`, error);
        }
      });
    }
  };
}

function isFromPage(channel: string, event: IpcMainEvent | IpcMainInvokeEvent) {
  if (isFromMainWindow(event)) return true;
  console.warn(`[${channel}] refused: not sent by the application's page`);
  return false;
}
