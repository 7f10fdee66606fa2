import {
  getTeamsNotifications,
  saveTeamsNotifications,
  teamsEvents,
  testTeamsNotifications,
  type TeamsEvent,
  type TeamsFault,
  type TeamsNotificationSettings
} from '#contract/microsoft365.ts';
import words from '../../interface/messages/microsoft365.json' with { type: 'json' };
import { isDisabled } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during, type EventMap } from '../core/events.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { afterRest, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { companyLanguageOf } from '../core/language.ts';
import { AddressRefused, refuseInner, sendOutside } from '../core/outside.ts';
import { Refusal, versionConflict } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { notificationTable } from '../notifications/notify.ts';
import { changeSettings, findSettings, settingsOf, type SettingsRow } from './settings.ts';

const toSettings = (row: SettingsRow | undefined): TeamsNotificationSettings => ({
  enabled: Boolean(row?.teams_enabled),
  has_workflow_url: Boolean(row?.teams_url),
  event_types: JSON.parse(row?.teams_events ?? '[]') as TeamsEvent[],
  last_sent_at: row?.teams_sent_at ?? null,
  fault: (row?.teams_fault ?? null) as TeamsFault | null,
  version: row?.teams_version ?? 1
});

handle(getTeamsNotifications, ({ db, company }) => ({ settings: toSettings(findSettings(db, company.id)) }));

const refuseAddress = (code: string, text: string) =>
  new Refusal(400, code, text, { details: { field: 'workflow_url' } });

function readAddress(service: Service, typed: string) {
  if (!/^https?:\/\//i.test(typed) || !URL.canParse(typed))
    throw refuseAddress('TEAMS_ADDRESS_INVALID', 'This is no address');
  try {
    refuseInner(service, typed);
  } catch (error) {
    if (!(error instanceof AddressRefused)) throw error;
    throw refuseAddress('TEAMS_ADDRESS_REFUSED', 'Only addresses outside this network are called');
  }
  return typed;
}

handle(saveTeamsNotifications, ({ service, db, company, body }) => {
  const typed = body.workflow_url.trim();
  const { teams_url: known, teams_version: version } = settingsOf(db, company.id);
  if (version !== body.version) throw versionConflict();
  if (body.enabled && !typed && !known)
    throw refuseAddress('TEAMS_ADDRESS_REQUIRED', 'Without an address nothing can be posted');
  const saved = changeSettings(db, company.id, {
    teams_enabled: Number(body.enabled),
    teams_version: version + 1,
    teams_events: JSON.stringify(teamsEvents.filter((event) => body.event_types.includes(event))),
    ...(typed && { teams_url: db.vault.seal(readAddress(service, typed)), teams_fault: null })
  });
  return { settings: toSettings(saved) };
});

// ---- Posting

/** As Teams' workflows take it. */
const cardOf = (title: string, text: string) =>
  JSON.stringify({
    type: 'message',
    attachments: [
      {
        contentType: 'application/vnd.microsoft.card.adaptive',
        content: {
          $schema: 'http://adaptivecards.io/schemas/adaptive-card.json',
          type: 'AdaptiveCard',
          version: '1.4',
          body: [
            { type: 'TextBlock', text: title, weight: 'Bolder', wrap: true },
            // Names come from strangers: Markdown, such as a link in one, counts in a "TextBlock", and here it doesn't.
            ...(text ? [{ type: 'RichTextBlock', inlines: [{ type: 'TextRun', text }] }] : [])
          ]
        }
      }
    ]
  });

const patience = 10_000;

type Outcome = { fault: TeamsFault | null; /** Another try may help. */ mayPass: boolean };

async function send(service: Service, address: string, card: string): Promise<Outcome> {
  try {
    const headers = { 'Content-Type': 'application/json' };
    const { status } = await sendOutside(service, address, { headers, body: card, patience });
    if (status >= 200 && status < 300) return { fault: null, mayPass: false };
    return { fault: 'refused', mayPass: status >= 500 || status === 429 };
  } catch (error) {
    if (error instanceof AddressRefused) return { fault: 'refused_address', mayPass: false };
    const isLate = ['TimeoutError', 'AbortError'].includes((error as Error).name);
    return { fault: isLate ? 'timeout' : 'unreachable', mayPass: true };
  }
}

/** Posts to the company's channel and notes how that went. */
async function post(service: Service, companyId: string, card: string): Promise<Outcome> {
  const { db } = service;
  const address = db.vault.open(findSettings(db, companyId)?.teams_url ?? '');
  if (!address) throw refuseAddress('TEAMS_ADDRESS_REQUIRED', 'Without an address nothing can be posted');
  const { fault, mayPass } = await send(service, address, card);
  if (service.closed) return { fault, mayPass };
  const now = new Date().toISOString();
  db.transaction(() => {
    // Meanwhile somebody may have named another channel, of which this says nothing.
    const current = findSettings(db, companyId);
    if (db.vault.open(current?.teams_url ?? '') !== address) return;
    changeSettings(db, companyId, { teams_fault: fault, ...(!fault && { teams_sent_at: now }) });
  });
  return { fault, mayPass };
}

type Notice = { event: TeamsEvent; text: string };
const job = 'TEAMS_POST';

defineJob<Notice>(
  job,
  async ({ service, companyId }, { event, text }) => {
    const { db } = service;
    if (!findSettings(db, companyId!)?.teams_enabled) return;
    if (isDisabled(db, companyId!)) return afterRest();
    const language = companyLanguageOf(db, companyId!);
    const { fault, mayPass } = await post(service, companyId!, cardOf(words.events[event][language], text));
    if (!fault) return;
    if (mayPass) throw new Error(`Teams: ${fault}`);
    // People are told why this has ended.
    throw new Refusal(409, 'TEAMS_REFUSED', words.faults[fault][language]);
  },
  { atOnce: 8, retryAfter: growingPauses, title: 'microsoft365.teamsJob' }
);

const sources: Record<TeamsEvent, keyof EventMap & string> = {
  invoice_received: 'invoice.received',
  invoice_approved: 'invoice.approved',
  invoice_rejected: 'invoice.rejected',
  payable_submitted: 'payable.submitted',
  despatch_received: 'despatch.received',
  receipt_received: 'receipt.received',
  share_received: 'share.received',
  member_joined: 'member.joined'
};

function tellChannel(db: Database, event: TeamsEvent, data: unknown) {
  const summary = notificationTable.find((row) => row.event === sources[event])?.summarise(data, db);
  if (!summary?.companyId) return;
  const { companyId, subtitle: text } = summary;
  const { enabled, event_types: chosen } = toSettings(findSettings(db, companyId));
  if (enabled && chosen.includes(event)) startJob(db, job, { companyId }, { event, text } satisfies Notice);
}

for (const event of teamsEvents) during(sources[event], (db, data) => tellChannel(db, event, data));

handleSlowly(testTeamsNotifications, async ({ service, db, company, change }) => {
  const language = companyLanguageOf(db, company.id);
  await post(service, company.id, cardOf(words.testPost[language], company.name));
  return change(() => ({ settings: toSettings(findSettings(db, company.id)) }));
});
