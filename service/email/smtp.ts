import { once } from 'node:events';
import { connect as openLine } from 'node:net';
import type { Readable } from 'node:stream';
import SMTPConnection, { type SMTPConnectionAuth } from 'nodemailer/lib/smtp-connection';
import XOAuth2 from 'nodemailer/lib/xoauth2';
import type { MailServer } from '#contract/email-inboxes.ts';
import { oneLine } from '#domain/one-line.ts';
import type { Service } from '../core/service.ts';
import { SignInRefused } from './mailbox.ts';
import { findWayTo, insideOr } from './server-way.ts';

/** The whole message, written down before: what is sent, tried again and filed is one and the same. */
export type Letter = { from: string; to: string[]; size: number; messageId: string; read: () => Readable };

export type Unreached = { email: string; reason: string; can_retry: boolean };

/**
 * What became of a letter. "refused" and "later": nobody has it; trying again is useless or makes sense. "unknown": the
 * server has read it to its end and never answered, so it must not be sent again.
 */
export type Outcome =
  | { outcome: 'sent'; unreached: Unreached[]; messageId: string }
  | { outcome: 'refused' | 'later' | 'unknown'; reason: string };

export type SmtpSignIn =
  { user: string; password: string } | { user: string; accessToken: (refused?: string) => Promise<string> };

function authOf(signIn: SmtpSignIn): SMTPConnectionAuth {
  const { user } = signIn;
  if ('password' in signIn) return { user, credentials: { user, pass: signIn.password } };
  let known: string | undefined;
  const oauth2 = new XOAuth2({
    user,
    provisionCallback: (_user, renew, done) => {
      signIn
        .accessToken(renew ? known : undefined)
        .then((token) => done(null, (known = token)))
        .catch((error: Error) => done(error));
    }
  });
  return { user, oauth2 };
}

const patience = 15_000;
/** Many a server reads through a whole letter before it says that it has it. */
const longestThought = 5 * 60_000;
/** In a whole conversation, with a word on each recipient. */
const mostWords = 256 * 1024;

type Reading = { _onData(chunk: Buffer): void };
const Connection = SMTPConnection as unknown as new (
  options: ConstructorParameters<typeof SMTPConnection>[0]
) => SMTPConnection & Reading;

/** The library limits a single answer, but not how many come unasked, and chews on each empty line. */
class Line extends Connection {
  #heard = 0;

  override _onData(chunk: Buffer) {
    this.#heard += chunk.length;
    if (this.#heard <= mostWords) return super._onData(chunk);
    this.emit('error', new Error('The server talks without an end'));
    close(this);
  }
}

async function connect(service: Service, server: MailServer, signIn: SmtpSignIn) {
  const { host, port } = server;
  const connection = openLine({ host, port, lookup: findWayTo(service, server) });
  try {
    await once(connection, 'connect', { signal: AbortSignal.timeout(patience) });
  } catch (error) {
    connection.destroy();
    throw insideOr(error);
  }
  const line = new Line({
    host,
    port,
    connection,
    secure: server.security === 'tls',
    requireTLS: server.security === 'starttls',
    logger: false,
    greetingTimeout: patience,
    socketTimeout: longestThought
  });
  try {
    await step(line, (done) => line.connect(done));
    await step(line, (done) => line.login(authOf(signIn), done));
    return line;
  } catch (error) {
    close(line);
    if ((error as { code?: string }).code === 'EAUTH')
      throw new SignInRefused(`${server.host} refuses the sign-in`, { cause: error });
    throw error;
  }
}

type Done<Value> = (error?: Error | null, value?: Value) => void;

/** One exchange with the server; a line that breaks meanwhile ends it, too, and so does one that only drips. */
async function step<Value>(line: SMTPConnection, work: (done: Done<Value>) => void, longest = 60_000) {
  let fail!: (error: Error) => void;
  const answer = new Promise<Value>((resolve, reject) => {
    fail = reject;
    line.once('error', fail);
    work((error, value) => (error ? reject(error) : resolve(value!)));
  });
  const timer = setTimeout(() => fail(new Error('The server takes too long')), longest);
  return answer.finally(() => {
    clearTimeout(timer);
    line.off('error', fail);
  });
}

/** Never by QUIT: after half a message that would be its next line. */
function close(line: SMTPConnection) {
  line.on('error', () => {});
  line.close();
}

/** Signs in and leaves again: for the mailbox that somebody is setting up. */
export async function trySmtp(service: Service, server: MailServer, signIn: SmtpSignIn) {
  close(await connect(service, server, signIn));
}

/** `onBegin` comes before the first byte leaves: a service that ends before has surely sent nothing. */
export async function sendBySmtp(
  service: Service,
  server: MailServer,
  signIn: SmtpSignIn,
  letter: Letter,
  onBegin: () => void
): Promise<Outcome> {
  let line: SMTPConnection;
  try {
    line = await connect(service, server, signIn);
  } catch (error) {
    return { outcome: error instanceof SignInRefused ? 'refused' : 'later', reason: reasonOf(error) };
  }
  const source = letter.read();
  let wasRead = false;
  source.once('resume', onBegin).once('end', () => (wasRead = true));
  try {
    const { serverMessageId, ...answer } = await step<Answer & { serverMessageId?: string }>(
      line,
      (done) => line.send({ from: letter.from, to: letter.to, size: letter.size }, source, done as never),
      // At least 10 KB go out in a second.
      longestThought + letter.size / 10
    );
    return {
      outcome: 'sent',
      unreached: unreachedOf(answer),
      // Some servers give their own, which answers will name.
      messageId: serverMessageId ?? letter.messageId
    };
  } catch (error) {
    const { code, responseCode, permanent = code === 'EMESSAGE' } = error as Refusal;
    const outcome = wasRead && !responseCode ? 'unknown' : permanent ? 'refused' : 'later';
    return { outcome, reason: reasonOfEach(unreachedOf(error as Refusal)) || reasonOf(error) };
  } finally {
    close(line);
    source.destroy();
  }
}

/** What it said of the recipients that it doesn't take. */
type Answer = { rejectedErrors?: Refusal[] };
type Refusal = Error &
  Answer & {
    code?: string;
    responseCode?: number;
    response?: string;
    permanent?: boolean;
    recipient?: string;
  };

const unreachedOf = ({ rejectedErrors = [] }: Answer): Unreached[] =>
  rejectedErrors.map((error) => ({
    email: error.recipient ?? '',
    reason: reasonOf(error),
    can_retry: !error.permanent
  }));

/** Where nobody gets a letter, each of several addresses may have its own reason. */
export const reasonOfEach = (unreached: Unreached[]) =>
  unreached
    .map(({ email, reason }) => (unreached.length > 1 ? `${email}: ${reason}` : reason))
    .join('; ')
    .slice(0, 500);

/** In the server's own words, where it has any. */
const reasonOf = (error: unknown) => {
  const { response, message } = error as Refusal;
  return oneLine(response ?? message).slice(0, 500);
};
