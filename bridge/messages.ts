import { ipcRenderer } from 'electron';
import {
  channels,
  type AnswerOf,
  type CallName,
  type CallOutcome,
  type EventName,
  type HeldEventName,
  type NoticeName,
  type PayloadOf,
  type RequestName
} from '#contract/bridge.ts';

/** Asks the host and waits for the reply to this very request; without a time limit it waits as long as it takes. */
export function ask<Name extends RequestName>(
  channel: Name,
  payload: PayloadOf<Name>,
  timeoutMs = 0
): Promise<AnswerOf<Name>> {
  const { replyChannel } = channels[channel];
  const requestId = crypto.randomUUID();

  return new Promise((resolve, reject) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stopWaiting = () => {
      clearTimeout(timer);
      ipcRenderer.removeListener(replyChannel, onReply);
    };
    const onReply = (_event: unknown, answer: AnswerOf<Name>, answeredId: unknown) => {
      if (answeredId !== requestId) return;
      stopWaiting();
      resolve(answer);
    };

    ipcRenderer.on(replyChannel, onReply);
    if (timeoutMs > 0) {
      timer = setTimeout(() => {
        stopWaiting();
        reject(new Error(`IPC ${channel} timed out after ${timeoutMs}ms`));
      }, timeoutMs);
    }
    ipcRenderer.send(channel, payload, requestId);
  });
}

/** The host sends failures as values, because Electron would wrap a thrown one's message into its own words. */
export async function call<Name extends CallName>(
  channel: Name,
  payload: PayloadOf<Name>
): Promise<AnswerOf<Name>> {
  const outcome: CallOutcome<AnswerOf<Name>> = await ipcRenderer.invoke(channel, payload);
  if ('failure' in outcome) throw new Error(outcome.failure);
  return outcome.answer;
}

export function tell<Name extends NoticeName>(channel: Name, payload: PayloadOf<Name>): void {
  ipcRenderer.send(channel, payload);
}

/** Answers the way to unsubscribe exactly this callback. */
export function subscribe<Name extends EventName>(
  event: Name,
  callback: (payload: PayloadOf<Name>) => void
): () => void {
  const listener = (_event: unknown, payload: PayloadOf<Name>) => callback(payload);
  ipcRenderer.on(event, listener);
  return () => void ipcRenderer.removeListener(event, listener);
}

/** Like `subscribe`, and lets the host hand over what it kept until somebody listens. */
export function subscribeToHeld<Name extends HeldEventName>(
  event: Name,
  callback: (payload: PayloadOf<Name>) => void
): () => void {
  const unsubscribe = subscribe(event, callback);
  tell('page-listens', { event, listening: true });
  return () => {
    unsubscribe();
    tell('page-listens', { event, listening: ipcRenderer.listenerCount(event) > 0 });
  };
}
