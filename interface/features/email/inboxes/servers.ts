import type { MailServer } from '#contract/email-inboxes.ts';

export type ServerKind = 'imap' | 'smtp';
/** As it is typed. */
export type ServerForm = Omit<MailServer, 'port'> & { port: string };

const usualPorts = {
  imap: { tls: '993', starttls: '143', none: '143' },
  smtp: { tls: '465', starttls: '587', none: '25' }
};

export const newServer = (kind: ServerKind): ServerForm => ({
  host: '',
  port: usualPorts[kind].tls,
  security: 'tls'
});

export const toServer = ({ host, port, security }: ServerForm): MailServer => ({
  host: host.trim(),
  port: Number(port),
  security
});

/** Another protection has another port, unless the user knows better. */
export function protect(kind: ServerKind, server: ServerForm, security: MailServer['security']): ServerForm {
  const ports = usualPorts[kind];
  return {
    ...server,
    security,
    port: server.port === ports[server.security] ? ports[security] : server.port
  };
}

/** Where most companies have their mail, as long as nobody has typed another server. */
export function guessServer(server: ServerForm, before: string, now: string): ServerForm {
  const guess = (email: string) => {
    const domain = email.trim().split('@')[1] ?? '';
    return domain.includes('.') ? `mail.${domain}` : '';
  };
  return server.host === guess(before) ? { ...server, host: guess(now) } : server;
}
