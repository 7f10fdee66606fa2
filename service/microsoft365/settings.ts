import type { Database } from '../core/database.ts';
import './tables.ts';

export type SettingsRow = {
  company_id: string;
  tenant_id: string;
  /** Its id is no secret: it is the company's own once one of its administrators has signed in from it. */
  tenant_confirmed: number;
  display_name: string;
  role_mappings: string;
  version: number;
  teams_enabled: number;
  teams_url: string | null;
  teams_events: string;
  teams_sent_at: string | null;
  teams_fault: string | null;
  teams_version: number;
  scim_enabled: number;
  scim_key_id: string | null;
  scim_user_id: string | null;
};

export const findSettings = (db: Database, companyId: string) =>
  db.one<SettingsRow>('SELECT * FROM microsoft365_settings WHERE company_id = :companyId', { companyId });

/** Those of a company that has changed nothing yet are made when they are first needed. */
export function settingsOf(db: Database, companyId: string): SettingsRow {
  db.run('INSERT OR IGNORE INTO microsoft365_settings (company_id) VALUES (:companyId)', { companyId });
  return findSettings(db, companyId)!;
}

export function changeSettings(
  db: Database,
  companyId: string,
  changes: Partial<Omit<SettingsRow, 'company_id'>>
) {
  const next = { ...settingsOf(db, companyId), ...changes };
  db.run(
    `UPDATE microsoft365_settings SET tenant_id = :tenant_id, tenant_confirmed = :tenant_confirmed, display_name = :display_name,
       role_mappings = :role_mappings, version = :version, teams_enabled = :teams_enabled, teams_url = :teams_url,
       teams_events = :teams_events, teams_sent_at = :teams_sent_at, teams_fault = :teams_fault,
       teams_version = :teams_version,
       scim_enabled = :scim_enabled, scim_key_id = :scim_key_id, scim_user_id = :scim_user_id
     WHERE company_id = :company_id`,
    next
  );
  return next;
}

export type RoleMappings = Record<string, string>;
export const mappingsOf = (settings: Pick<SettingsRow, 'role_mappings'> | undefined) =>
  JSON.parse(settings?.role_mappings ?? '{}') as RoleMappings;
