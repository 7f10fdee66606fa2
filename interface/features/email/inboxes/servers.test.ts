/*
 * Checks that guessed hosts and usual ports follow the user's other entries, while typed ones
 * stay.
 */
import { expect, test } from 'vitest';
import { guessServer, newServer, protect } from './servers.ts';

test('the servers follow the address until the user has typed his own', () => {
  const guessed = guessServer(newServer('imap'), '', 'ana@firma.rs');
  expect(guessed.host).toBe('mail.firma.rs');
  expect(guessServer(guessed, 'ana@firma.rs', 'ana@firma.com').host).toBe('mail.firma.com');
  // This host differs from the guess for the old address, so a new address leaves it alone.
  const typed = { ...guessed, host: 'imap.provajder.rs' };
  expect(guessServer(typed, 'ana@firma.rs', 'ana@firma.com').host).toBe('imap.provajder.rs');
});

test('another protection brings its port, but never over one that was typed', () => {
  // A new SMTP form holds 465, the usual port for TLS, so it changes to 587.
  expect(protect('smtp', newServer('smtp'), 'starttls')).toMatchObject({ port: '587', security: 'starttls' });
  expect(protect('smtp', { ...newServer('smtp'), port: '2525' }, 'starttls').port).toBe('2525');
});
