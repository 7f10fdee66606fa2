import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';

// Real mail servers on this machine, with one mailbox: they speak IMAP and SMTP as others do, and fail on wish.

const require = createRequire(import.meta.url);
const user = { name: 'ana@firma.rs', password: 'lozinka', token: 'ya29.token' };

type Stored = { uid: number; flags: string[]; raw: string };
type Imap = {
  server: { address: () => { port: number } };
  listen: (port: number, host: string, done: () => void) => void;
  close: (done: () => void) => void;
  appendMessage: (folder: string, flags: string[], date: Date, raw: string) => void;
  getMailbox: (folder: string) => { uidvalidity: number; uidnext: number; messages: Stored[] };
};
type Session = { envelope: { rcptTo: { address: string }[] } };
type Done = (error?: Error | null, result?: unknown) => void;

/** This server takes one character for one byte. */
const bytes = (raw: string | Buffer) => Buffer.from(raw as string).toString('latin1');
const refuse = (responseCode: number, message: string) => Object.assign(new Error(message), { responseCode });

/** `letters` lie in the inbox from the beginning, the first ones read. */
export async function startMailServers(letters: string[] = []) {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-mail-'));
  const [keyFile, certificateFile] = [join(folder, 'key'), join(folder, 'certificate')] as const;
  execFileSync(
    'openssl',
    [
      'req',
      '-x509',
      '-newkey',
      'ec',
      '-pkeyopt',
      'ec_paramgen_curve:P-256',
      '-nodes',
      '-days',
      '2',
      '-subj',
      '/CN=mail'
    ].concat(['-addext', 'subjectAltName=IP:127.0.0.1', '-keyout', keyFile, '-out', certificateFile]),
    { stdio: 'ignore' }
  );
  const [key, cert] = [readFileSync(keyFile, 'utf8'), readFileSync(certificateFile, 'utf8')];
  rmSync(folder, { recursive: true });
  const { VELMORA_INNER_HOSTS: known = '' } = process.env;
  process.env.VELMORA_INNER_HOSTS = [known, '127.0.0.1', 'localhost'].join();
  const trusted = getCACertificates('default');
  setDefaultCACertificates([...trusted, cert]);

  const imap = (require('hoodiecrow-imap') as (options: object) => Imap)({
    secureConnection: true,
    credentials: { key, cert },
    plugins: ['IDLE', 'SASL-IR', 'XOAUTH2', 'UIDPLUS', 'MOVE', 'SPECIAL-USE', 'ENABLE', 'UNSELECT'],
    users: {
      [user.name]: { password: user.password, xoauth2: { accessToken: user.token, sessionTimeout: 1e6 } }
    },
    storage: {
      INBOX: { messages: letters.map((raw) => ({ raw: bytes(raw), flags: [] })) },
      '': {
        folders: {
          Poslato: { 'special-use': '\\Sent' },
          Otpad: { 'special-use': '\\Trash' },
          Projekti: {}
        }
      }
    }
  });

  const received: { to: string[]; source: string }[] = [];
  const { SMTPServer } = require('smtp-server') as { SMTPServer: new (options: object) => SmtpServer };
  const smtp = new SMTPServer({
    key,
    cert,
    secure: true,
    authMethods: ['PLAIN', 'XOAUTH2'],
    logger: false,
    onAuth: (
      auth: { username: string; password?: string; accessToken?: string },
      _session: Session,
      done: Done
    ) =>
      auth.password === user.password || auth.accessToken === user.token
        ? done(null, { user: auth.username })
        : auth.accessToken
          ? done(null, { data: { status: '401' } })
          : done(new Error('Wrong password')),
    onRcptTo: ({ address }: { address: string }, _session: Session, done: Done) =>
      done(
        address.startsWith('refused')
          ? refuse(550, 'No such mailbox')
          : address.startsWith('busy')
            ? refuse(451, 'Try later')
            : null
      ),
    onData(stream: NodeJS.ReadableStream, session: Session, done: Done) {
      const to = session.envelope.rcptTo.map(({ address }) => address);
      const parts: Buffer[] = [];
      stream.on('data', (part: Buffer) => {
        parts.push(part);
        if (to.some((address) => address.startsWith('cut'))) hangUp(session);
      });
      stream.on('end', () => {
        if (to.some((address) => address.startsWith('spam'))) return done(refuse(554, 'Looks like spam'));
        received.push({ to, source: Buffer.concat(parts).toString('latin1') });
        if (to.some((address) => address.startsWith('silent'))) hangUp(session);
        else done(null, 'OK');
      });
    }
  });
  smtp.on('error', () => {});
  const hangUp = (session: Session) =>
    [...smtp.connections].find((connection) => connection.session === session)?._socket.destroy();

  await new Promise<void>((done) => imap.listen(0, '127.0.0.1', done));
  await new Promise<void>((done) => smtp.listen(0, '127.0.0.1', done));
  const at = (port: number) => ({ host: '127.0.0.1', port, security: 'tls' as const });
  return {
    user,
    imap: at(imap.server.address().port),
    smtp: at(smtp.server.address().port),
    received,
    arrives: (raw: string | Buffer, where = 'INBOX') => imap.appendMessage(where, [], new Date(), bytes(raw)),
    messagesIn: (where: string) => imap.getMailbox(where).messages,
    /** As a server does that was restored from a copy. */
    renumber(where: string) {
      const mailbox = imap.getMailbox(where);
      mailbox.uidvalidity += 1000;
      mailbox.messages.forEach((message, place) => (message.uid = place + 7));
      mailbox.uidnext = mailbox.messages.length + 7;
    },
    async stop() {
      setDefaultCACertificates(trusted);
      process.env.VELMORA_INNER_HOSTS = known;
      await new Promise<void>((done) => smtp.close(done));
      await new Promise<void>((done) => imap.close(done));
    }
  };
}

type SmtpServer = {
  server: { address: () => { port: number } };
  connections: Set<{ session: Session; _socket: { destroy: () => void } }>;
  listen: (port: number, host: string, done: () => void) => void;
  close: (done: () => void) => void;
  on: (event: 'error', listener: () => void) => void;
};

/** A plain letter; answers name the one before. */
export const letter = ({
  id,
  subject = 'Ponuda',
  from = 'Petar <petar@partner.rs>',
  answers = '',
  text = 'Poštovani, šaljemo ponudu.',
  date = new Date()
}: {
  id: string;
  subject?: string;
  from?: string;
  answers?: string;
  text?: string;
  date?: Date;
}) =>
  [
    `Message-ID: <${id}>`,
    `From: ${from}`,
    `To: ${user.name}`,
    `Subject: ${subject}`,
    `Date: ${date.toUTCString()}`,
    ...(answers ? [`In-Reply-To: <${answers}>`, `References: <${answers}>`] : []),
    'Content-Type: text/plain; charset=utf-8',
    '',
    text,
    ''
  ].join('\r\n');
