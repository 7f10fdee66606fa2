/*
 * Connects people's Microsoft accounts to a company, lists the sites, drives and items they can
 * reach, and copies single files into the company's drive. Requests about a connected account
 * first find it among the company's own. Questions to Microsoft then go through ask, which picks
 * the library and records whether the account still works. Slow handlers do their waiting first
 * and write afterwards in a synchronous change.
 */
import { v7 as newId } from 'uuid';
import {
  authorizeMicrosoftFiles,
  connectMicrosoftFiles,
  disconnectMicrosoftFiles,
  findMicrosoftSites,
  importMicrosoftFile,
  listMicrosoftDrives,
  listMicrosoftFilesConnections,
  listMicrosoftItems,
  type MicrosoftFilesConnection
} from '#contract/microsoft365.ts';
import { personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { companyOf, handle, handleSlowly } from '../core/handle.ts';
import { consentOf } from '../core/oauth.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { findTarget, visitOf } from '../drive/nodes.ts';
import { readName, refuseFull, uploadInto } from '../drive/tree.ts';
import { microsoft, openGraph, refusedCode } from './graph.ts';
import type { Library } from './library.ts';
import { sampleLibrary } from './sample-library.ts';
import './tables.ts';

/**
 * A null refresh_token marks an account that is answered from the sample library. The flag is a
 * number in the table and becomes a boolean in toConnection.
 */
type Row = {
  id: string;
  email: string;
  owner_name: string;
  refresh_token: string | null;
  is_signed_out: number;
};

// Leads from an account id to the company that owns it, and gives undefined for an unknown id.
companyOf(
  'microsoftConnectionId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM microsoft_files_accounts WHERE id = :id', { id })
      ?.company_id
);

/**
 * Connecting an account again renews connected_at and so moves it to the end; the id settles the
 * order of equal times.
 */
const listAccounts = (db: Database, companyId: string) =>
  db.all<Row>(
    `SELECT accounts.id, accounts.email, ${personSql()} AS owner_name, refresh_token,
       is_signed_out
     FROM microsoft_files_accounts accounts JOIN users ON users.id = user_id
     WHERE company_id = :companyId ORDER BY connected_at, accounts.id`,
    { companyId }
  );

/**
 * Searches within one company, so the id of another company's account gets the same answer as one
 * that doesn't exist.
 */
function findAccount(db: Database, companyId: string, id: string) {
  const account = listAccounts(db, companyId).find((known) => known.id === id);
  if (!account) throw notFound('This Microsoft account');
  return account;
}

/**
 * The refresh token stays behind here and doesn't reach the caller. The field google_email carries
 * the Microsoft address.
 */
const toConnection = ({ id, email, owner_name, is_signed_out }: Row): MicrosoftFilesConnection => ({
  id,
  google_email: email,
  owner_name,
  is_signed_out: Boolean(is_signed_out)
});

/** Notes how the account has answered, so that the company sees who has to sign in again. */
async function ask<Answer>(
  db: Database,
  { id, refresh_token: token }: Row,
  question: (library: Library) => Promise<Answer>
) {
  const library = token ? openGraph(db, id) : sampleLibrary;
  const isRefusal = (error: unknown) => error instanceof Refusal && error.code === refusedCode;
  // The time of last use moves on when the account has answered, and keeps its old value when it
  // turns out to be signed out.
  const note = (isSignedOut: boolean) =>
    db.run(
      `UPDATE microsoft_files_accounts SET is_signed_out = :isSignedOut,
         last_used_at = iif(:isSignedOut, last_used_at, :now) WHERE id = :id`,
      { id, isSignedOut, now: new Date().toISOString() }
    );
  try {
    const answer = await question(library);
    note(false);
    return answer;
  } catch (error) {
    // Other errors, such as a place not found, say nothing about the sign-in, so they pass on and
    // leave the row as it was.
    if (!isRefusal(error)) throw error;
    // Microsoft says the same of an account that has ended, and of one that may not open this place.
    const hasEnded = await library.drives().then(() => false, isRefusal);
    // The account's own drives serve as the test. If a site is refused but they open, hasEnded is
    // false, the account stays signed in and the caller gets MICROSOFT_PLACE_FORBIDDEN. If they
    // are refused too, it is marked signed out and the first error goes on. A failure of another
    // kind in this second question counts as not ended.
    note(hasEnded);
    if (hasEnded) throw error;
    throw new Refusal(403, 'MICROSOFT_PLACE_FORBIDDEN', 'This account may not open this place');
  }
}

handle(listMicrosoftFilesConnections, ({ db, company }) => ({
  connections: listAccounts(db, company.id).map(toConnection)
}));

handleSlowly(authorizeMicrosoftFiles, async (call) => ({
  url: await microsoft.consentAddress(consentOf(call, call.query.state))
}));

handleSlowly(connectMicrosoftFiles, async (call) => {
  const { db, company, user, body, now, change } = call;
  const { email, refreshToken } = await microsoft.redeem(body.code, consentOf(call, body.state));
  return change(() => {
    // When the same person connects the same account again, the existing row takes the new token
    // and is no longer signed out, instead of a second row appearing.
    db.run(
      `INSERT INTO microsoft_files_accounts (id, company_id, user_id, email, refresh_token, connected_at)
       VALUES (:id, :companyId, :userId, :email, :refreshToken, :now)
       ON CONFLICT DO UPDATE SET refresh_token = :refreshToken, connected_at = :now, is_signed_out = 0`,
      { id: newId(), companyId: company.id, userId: user.id, email, refreshToken, now }
    );
    // After a conflict the row keeps its former id and the new one is dropped, so the id has to be
    // read back.
    const { id } = db.one<{ id: string }>(
      `SELECT id FROM microsoft_files_accounts
       WHERE company_id = :companyId AND user_id = :userId AND email = :email`,
      { companyId: company.id, userId: user.id, email }
    )!;
    return toConnection(findAccount(db, company.id, id));
  });
});

// The lookup comes first because the deletion goes by id alone and wouldn't notice an account of
// another company.
handle(disconnectMicrosoftFiles, ({ db, company, params }) => {
  const { id } = findAccount(db, company.id, params.microsoftConnectionId);
  db.run('DELETE FROM microsoft_files_accounts WHERE id = :id', { id });
});

/** Nobody's files are read in his name once he has left. */
during('member.removed', (db, membership) => {
  db.run(
    'DELETE FROM microsoft_files_accounts WHERE company_id = :companyId AND user_id = :userId',
    membership
  );
});

handleSlowly(listMicrosoftDrives, async ({ db, company, params, query }) => {
  const account = findAccount(db, company.id, params.microsoftConnectionId);
  return { drives: await ask(db, account, (library) => library.drives(query.site_id)) };
});

handleSlowly(findMicrosoftSites, async ({ db, company, params, query }) => {
  const account = findAccount(db, company.id, params.microsoftConnectionId);
  return { sites: await ask(db, account, (library) => library.sites(query.q.trim())) };
});

// To get a further page, the caller sends back as after the next value of the page before.
handleSlowly(listMicrosoftItems, async ({ db, company, params, query }) => {
  const account = findAccount(db, company.id, params.microsoftConnectionId);
  return ask(db, account, (library) => library.items(query.drive_id, query.parent_id, query.after));
});

handleSlowly(importMicrosoftFile, async (call) => {
  const { service, db, company, params, body, storeFile, change } = call;
  const account = findAccount(db, company.id, params.microsoftConnectionId);
  const visit = visitOf(call);
  // What can't end well needn't be fetched first.
  const { workspace } = findTarget(visit, body.parent_node_id);
  // Brings just the name, size and type; the content isn't fetched until read is called. A bad
  // name, a full disk or a full company can thus refuse the copy before the download.
  const file = await ask(db, account, (library) => library.open(body.drive_id, body.item_id));
  const name = readName(file.name);
  service.files.refuseFullDisk(file.size);
  refuseFull(db, workspace.company_id, file.size);
  const content = await storeFile(await file.read());
  // The target is looked up a second time, since the folder may have been moved or deleted while
  // the download was running.
  return change(() => {
    const folder = findTarget(visitOf(call), body.parent_node_id);
    const id = uploadInto(visitOf(call), folder, { name, type: file.type }, content);
    return { node_id: String(id), name };
  });
});
