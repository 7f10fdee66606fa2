/*
 * Lets somebody outside the company hand in a paper for an open issue through a mailed link.
 * Asking sends the mail and stores a request; opening the link and uploading to it both go through
 * the same lookup, which derives the token anew and compares it. An upload is first checked
 * against the request's state and file count, then filed as a proof of the issue, counted on the
 * request, and it puts the issue in review. The event emitted last is turned into a notification
 * for those who manage the issues.
 */
import { v7 as newId } from 'uuid';
import type { Body } from '#contract/endpoint.ts';
import {
  getEvidenceUpload,
  largestEvidence,
  mostEvidence,
  sendEvidence,
  type createEvidenceRequest
} from '#contract/assurance-issues.ts';
import { inNameOf, nameOf, personSql, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { beforeUpload, handle, pageAddress, type CallContext } from '../core/handle.ts';
import { companyLanguageOf } from '../core/language.ts';
import { requireMailed, sendMail } from '../core/outbox.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { whereIs } from '../drive/nodes.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import papers from '../../interface/messages/propertyPapers.json' with { type: 'json' };
import { hidesDay, type IssueRow } from './checking.ts';
import { fileProof, noteProof } from './proofs.ts';
import { seenIn } from './sight.ts';
import type { PortfolioRow } from './store.ts';

/**
 * Declaration merging adds this event to the shared map, so that the payload given to emit and the
 * one read by notifyOn below are checked against the same shape.
 */
declare module '../core/events.ts' {
  interface EventMap {
    /** Somebody outside has sent the paper that he was asked for. */
    'issue.evidence-received': {
      companyId: string;
      portfolioId: string;
      issueId: string;
      ownerId: string | null;
      subject: string;
      place: string;
      sender: string;
    };
  }
}

/**
 * Neither service nor headers is read by askForEvidence itself; they travel along in the call that
 * pageAddress gets.
 */
type Asking = Pick<CallContext, 'db' | 'now' | 'service' | 'headers'> & {
  caller: Caller;
  company: CompanyAccess;
};

/** The link follows from the request's id and this service's key, so it is stored nowhere. */
const tokenOf = (db: Database, id: string) => `${id}.${db.vault.derive(`evidence ${id}`)}`;

/** Mails the link by which the recipient sends the paper, and answers it. */
export function askForEvidence(call: Asking, issue: IssueRow, wanted: Body<typeof createEvidenceRequest>) {
  const { db, company, caller, now } = call;
  // The id comes before the row, because the token in the mailed address is derived from it.
  const id = newId();
  const address = pageAddress(call, `/evidence/${tokenOf(db, id)}`);
  const words = papers.evidence;
  const language = companyLanguageOf(db, company.id);
  const fill = (text: string) =>
    text.replace('{company}', company.name).replace('{subject}', wanted.subject.trim());
  // Mailing precedes the insert because its outcome decides the status stored there. An 'unknown'
  // outcome becomes 'unconfirmed', which findRequest accepts like 'waiting', so the link works if
  // the mail did arrive after all.
  const mailed = requireMailed(
    sendMail(db, {
      to: wanted.recipient_email,
      subject: fill(words.subject[language]),
      text: [wanted.message.trim(), `${words.open[language]}: ${address}`, nameOf(caller), company.name]
        .filter(Boolean)
        .join('\n\n')
    })
  );
  db.insert('evidence_requests', {
    id,
    issue_id: issue.id,
    recipient_email: wanted.recipient_email,
    recipient_name: wanted.recipient_name.trim(),
    subject: wanted.subject.trim(),
    message: wanted.message.trim(),
    status: mailed === 'unknown' ? 'unconfirmed' : 'waiting',
    created_by: userIdOf(caller),
    created_at: now
  });
  return address;
}

/**
 * One row of the join in findRequest. An issue without an entity has a null place, and
 * received_file is empty until a first file has come.
 */
type Request = {
  id: string;
  issue_id: string;
  recipient_email: string;
  recipient_name: string;
  subject: string;
  message: string;
  created_by: string | null;
  received_file: string;
  file_count: number;
  company_name: string;
  region: 'rs' | 'eu';
  sender_name: string;
  place: string | null;
} & Pick<IssueRow, 'portfolio_id' | 'company_id' | 'due_at' | 'verification' | 'node_id' | 'facts'>;

/** A link lives while its request and its issue do, and rests with its company. Whoever guesses one learns nothing from the refusal. */
function findRequest(db: Database, { region, token }: { region: string; token: string }) {
  // A UUID has no dot, so what stands before the first one is the id. A token without a dot is
  // taken whole as an id, and then can't equal tokenOf, which appends a dot and the derived part.
  const id = token.split('.')[0]!;
  const request =
    token === tokenOf(db, id)
      ? db.one<Request>(
          `SELECT r.id, issue_id, recipient_email, recipient_name, r.subject, message, created_by, received_file, file_count,
             companies.name AS company_name, region, ${personSql()} AS sender_name,
             i.portfolio_id, i.company_id, i.due_at, i.verification, i.node_id, i.facts, e.display_name AS place
           FROM evidence_requests r JOIN portfolio_issues i ON i.id = issue_id
           LEFT JOIN portfolio_entities e ON e.id = i.entity_id
           JOIN companies ON companies.id = i.company_id LEFT JOIN users ON users.id = created_by
           WHERE r.id = :id AND r.status IN ('waiting', 'unconfirmed', 'received') AND i.closed_at IS NULL
             AND companies.disabled_at IS NULL`,
          { id }
        )
      : undefined;
  // A wrong token, a closed issue, a disabled company and a wrong region all end in this same
  // answer.
  if (!request || request.region !== region) throw notFound('This request');
  return request;
}

/** The day by which it is due, as far as whoever asks for the paper knows it himself. */
function dayOf(db: Database, request: Request, now: string) {
  // With no creator on record there is nobody whose sight could count, so hidesDay gets an empty
  // set.
  const caller = request.created_by ? inNameOf(db, request.created_by) : undefined;
  const portfolio = { id: request.portfolio_id, company_id: request.company_id };
  const seen = caller ? seenIn({ db, caller, now }, portfolio, [request.node_id]) : new Set<number>();
  return hidesDay(request, seen) ? null : request.due_at;
}

handle(getEvidenceUpload, ({ db, params, now }) => {
  const request = findRequest(db, params);
  return {
    region: request.region,
    company_name: request.company_name,
    sender_name: request.sender_name,
    subject: request.subject,
    message: request.message,
    due_at: dayOf(db, request, now),
    received_file: request.received_file,
    is_full: request.file_count >= mostEvidence
  };
});

// Strangers store nothing before the link is known to be theirs.
beforeUpload(sendEvidence, (db, params) => {
  // Runs findRequest first, so an invalid link is refused before the file count is looked at.
  refuseMore(findRequest(db, params));
  return largestEvidence;
});

function refuseMore({ file_count: count }: Request) {
  if (count >= mostEvidence)
    throw new Refusal(409, 'TOO_MANY_FILES', `This link takes ${mostEvidence} files at most`);
}

/** Whoever never heard that his file has arrived sends it again. One that was refused, or deleted, may come anew. */
const isGiven = (db: Database, sent: { issueId: string; sender: string; hash: string }) =>
  db
    .all<{ id: number }>(
      `SELECT n.id FROM issue_proofs p JOIN drive_nodes n ON n.id = p.node_id
       JOIN drive_versions v ON v.node_id = n.id AND v.number = n.content
       WHERE p.issue_id = :issueId AND p.sender = :sender AND p.state <> 'rejected' AND v.hash = :hash`,
      sent
    )
    .some(({ id }) => whereIs(db, id)?.isTrashed === false);

handle(sendEvidence, ({ db, params, uploads, now }) => {
  const request = findRequest(db, params);
  const [file] = uploads;
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file');
  const issue = db.one<IssueRow>('SELECT * FROM portfolio_issues WHERE id = :id', { id: request.issue_id })!;
  const portfolio = db.one<PortfolioRow>('SELECT * FROM portfolios WHERE id = :id', {
    id: issue.portfolio_id
  })!;
  // The name was trimmed when stored and may be empty, hence the address. The same value must go
  // to isGiven and noteProof, or a file sent twice wouldn't be recognised.
  const sender = request.recipient_name || request.recipient_email;
  // A repeated file ends here as a success: no second proof, no higher count, no new event.
  if (request.received_file && isGiven(db, { issueId: issue.id, sender, hash: file.hash })) return;
  // The count is checked again because two uploads may both have passed beforeUpload with one
  // place left; whichever is handled second is refused here.
  refuseMore(request);
  const by = { userId: request.created_by, outsider: sender };
  const nodeId = fileProof(db, { portfolio, issue, file, now }, by);
  noteProof(db, issue, now, { sender, nodeId });
  // The status 'received' keeps the link open for more files until file_count reaches
  // mostEvidence. Only the latest file's name is kept.
  db.update('evidence_requests', request.id, {
    status: 'received',
    received_at: now,
    received_file: file.name,
    file_count: request.file_count + 1
  });
  db.run(
    "UPDATE portfolio_issues SET status = 'in_review', version = version + 1 WHERE id = :id AND closed_at IS NULL",
    { id: issue.id }
  );
  // An issue without an owner passes on whoever asked for the paper instead.
  emit(db, 'issue.evidence-received', {
    companyId: issue.company_id,
    portfolioId: issue.portfolio_id,
    issueId: issue.id,
    ownerId: issue.owner_id ?? request.created_by,
    subject: issue.subject,
    place: request.place ?? '',
    sender
  });
});

notifyOn('issue.evidence-received', {
  type: 'issue_evidence_received',
  title: 'notifications.events.issueEvidence',
  company: ({ companyId }) => companyId,
  // The owner alone is told, provided he is among the members who may manage; otherwise all of
  // those are. An owner who has lost that right therefore doesn't leave the paper unnoticed.
  receivers: ({ companyId, ownerId }, db) => {
    const managers = membersOf(db, companyId, { mayDo: ['asset-assurance-manage'] });
    return ownerId && managers.includes(ownerId) ? [ownerId] : managers;
  },
  // Several files for one issue share a key, while files for two issues never do.
  groupKey: ({ issueId }) => `issue_evidence:${issueId}`,
  content: ({ portfolioId, issueId, subject, place, sender }) => ({
    subtitle: [subject, place].filter(Boolean).join(', '),
    body: sender,
    data: { path: `/company/asset-assurance/portfolios/${portfolioId}/issues?issue=${issueId}` }
  })
});
