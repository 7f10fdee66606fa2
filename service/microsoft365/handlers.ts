/*
 * Answers the calls by which a company sets up its Microsoft 365 connection, and reports how that
 * connection fares. The handlers work on the company's settings row through findSettings,
 * settingsOf and changeSettings, and answer with a view of it made by toIdentity or scimOf. Saved
 * role mappings go on to remapRoles, so that present members follow them. The directory's key is
 * kept in api_keys, and the settings row points to it by scim_key_id.
 */
import { randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import {
  createScimToken,
  getMicrosoft365Identity,
  getScimSettings,
  saveMicrosoft365Identity,
  saveScimSettings,
  type Microsoft365IdentitySettings,
  type ScimSettings
} from '#contract/microsoft365.ts';
import { hashSecret } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { reportIntegration } from '../core/integrations.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import './files.ts';
import { remapRoles } from './people.ts';
import './scim.ts';
import { changeSettings, findSettings, mappingsOf, settingsOf, type SettingsRow } from './settings.ts';
import './sign-in.ts';
import './teams.ts';

/**
 * Without a row the texts are empty and the version is 1. can_sign_in comes from the environment,
 * so it is the same for every company.
 */
const toIdentity = (row: SettingsRow | undefined): Microsoft365IdentitySettings => ({
  tenant_id: row?.tenant_id ?? '',
  display_name: row?.display_name ?? '',
  role_mappings: mappingsOf(row),
  tenant_confirmed: Boolean(row?.tenant_confirmed),
  can_sign_in: Boolean(process.env.VITE_MICROSOFT_CLIENT_ID),
  version: row?.version ?? 1
});

handle(getMicrosoft365Identity, ({ db, company }) => ({
  settings: toIdentity(findSettings(db, company.id))
}));

const tenantForm = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
/** All personal accounts are in one directory, which is nobody's. */
const personalAccounts = '9188040d-6c67-4c5b-b112-36a304b66dad';

handle(saveMicrosoft365Identity, ({ db, company, body }) => {
  const tenantId = body.tenant_id.trim().toLowerCase();
  // An empty id passes and is saved as it is; only a filled one must have the form.
  if (tenantId && (!tenantForm.test(tenantId) || tenantId === personalAccounts)) {
    throw new Refusal(400, 'TENANT_INVALID', 'This is not the id of a directory', {
      details: { field: 'tenant_id' }
    });
  }
  // Read before the save: its version shows whether somebody has saved in between, and its
  // mappings are what remapRoles compares the new ones with.
  const former = settingsOf(db, company.id);
  if (former.version !== body.version) throw versionConflict();
  const next = body.role_mappings;
  // The Set looks each role up once, though several names may lead to it. It must be this
  // company's own.
  for (const id of new Set(Object.values(next)))
    if (
      !db.one('SELECT 1 FROM roles WHERE id = :id AND company_id = :companyId', { id, companyId: company.id })
    )
      throw notFound('This role');
  // A confirmation holds for one directory, so another id begins at 0 again.
  const saved = changeSettings(db, company.id, {
    tenant_id: tenantId,
    tenant_confirmed: former.tenant_id === tenantId ? former.tenant_confirmed : 0,
    display_name: body.display_name.trim(),
    role_mappings: JSON.stringify(next),
    version: former.version + 1
  });
  remapRoles(db, company.id, mappingsOf(former), next);
  return { settings: toIdentity(saved) };
});

// ---- The directory's own door

/** The directory's key, while it opens something. */
const findKey = (db: Database, row: SettingsRow | undefined) =>
  db.one<{ last_used_at: string | null }>(
    'SELECT last_used_at FROM api_keys WHERE id = :id AND revoked_at IS NULL',
    { id: row?.scim_key_id ?? null }
  );

function scimOf(db: Database, companyId: string): ScimSettings {
  const row = findSettings(db, companyId);
  // Without a scim_key_id the query compares with NULL, which matches no row, so configured is
  // false.
  const key = findKey(db, row);
  // Only rows with an external_id count as people: those that noteMembers adds have none.
  return {
    enabled: Boolean(row?.scim_enabled),
    configured: key !== undefined,
    last_used_at: key?.last_used_at ?? null,
    people: db.one<{ count: number }>(
      `SELECT count(*) AS count FROM directory_people
       WHERE company_id = :companyId AND active = 1 AND external_id IS NOT NULL`,
      { companyId }
    )!.count
  };
}

handle(getScimSettings, ({ db, company }) => ({ settings: scimOf(db, company.id) }));

handle(saveScimSettings, ({ db, company, body }) => {
  changeSettings(db, company.id, { scim_enabled: Number(body.enabled) });
  return { settings: scimOf(db, company.id) };
});

handle(createScimToken, ({ db, company, user, now }) => {
  // Read first, because changeSettings overwrites it below, and then nothing would lead to the old
  // key any more.
  const { scim_key_id: formerId } = settingsOf(db, company.id);
  const id = newId();
  // It opens nothing else: all other calls know only keys that begin in another way.
  const token = `vs_${randomBytes(32).toString('base64url')}`;
  // Only the hash is stored. The token itself leaves once, in this answer, and can't be shown
  // again.
  db.insert('api_keys', {
    id,
    company_id: company.id,
    name: 'Microsoft Entra ID',
    key_hash: hashSecret(token),
    created_by: user.id,
    created_at: now,
    is_reviewed: 1
  });
  // From here on the new key counts, and whoever made it is the one in whose name actorOf lets the
  // directory act.
  changeSettings(db, company.id, { scim_key_id: id, scim_user_id: user.id });
  db.run('DELETE FROM api_keys WHERE id = :formerId', { formerId });
  return { settings: scimOf(db, company.id), token };
});

// ---- What the company sees of it

type Life = { count: number; signed_out: number; used_at: string | null };

reportIntegration('microsoft_365', (db, companyId) => {
  const row = findSettings(db, companyId);
  const files = db.one<Life>(
    `SELECT count(*) AS count, coalesce(sum(is_signed_out), 0) AS signed_out, max(last_used_at) AS used_at
     FROM microsoft_files_accounts WHERE company_id = :companyId`,
    { companyId }
  )!;
  const key = findKey(db, row);
  // Nothing is reported for a company that has set up none of the four.
  if (!row?.tenant_id && !row?.teams_enabled && !key && files.count === 0) return;
  // These times are compared as text, so the latest comes last only while all are written in the
  // same ISO form. Unused parts give null or undefined and are left out.
  const signs = [files.used_at, row?.teams_sent_at, key?.last_used_at].filter((at) => typeof at === 'string');
  return {
    state:
      files.signed_out > 0 ? 'signed_out' : row?.teams_enabled && row.teams_fault ? 'failing' : 'working',
    last_success_at: signs.sort().at(-1) ?? null
  };
});
