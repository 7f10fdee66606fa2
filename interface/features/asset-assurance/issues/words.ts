import type { IssueStatus, IssueType, PortfolioIssue } from '#contract/assurance-issues.ts';
import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { formatDate, localDay } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

/** What the catalogue's requirements ask for. */
const catalogueNames: Partial<Record<string, PlainMessageKey>> = {
  insurance: 'propertyPapers.types.insurance',
  energy: 'propertyPapers.types.energy',
  occupancy_permit: 'propertyPapers.types.occupancy_permit',
  building_permit: 'propertyPapers.types.building_permit',
  land_register: 'propertyPapers.types.land_register',
  lease: 'propertyPapers.types.lease',
  fire_inspection: 'propertyPapers.types.fire_inspection',
  lift_inspection: 'propertyPapers.types.lift_inspection',
  electrical_inspection: 'propertyPapers.types.electrical_inspection',
  heating_inspection: 'propertyPapers.types.heating_inspection',
  lease_end: 'propertyPapers.fields.end',
  tenant: 'propertyPapers.fields.tenant',
  rent: 'propertyPapers.fields.rent',
  deposit: 'propertyPapers.fields.deposit',
  area: 'propertyPapers.fields.area',
  mortgage: 'propertyPapers.fields.mortgage'
};

/** A requirement in the user's language where the catalogue has it, else in the words of whoever wrote it. */
export function catalogueName(key: string, label: string) {
  const name = catalogueNames[key];
  return name ? translate(name) : label;
}

type Titled = Pick<PortfolioIssue, 'issue_type' | 'subject' | 'subject_key'>;

export const subjectOf = ({ issue_type: type, subject, subject_key: key }: Titled) =>
  // What ends is the lease, and not its end.
  catalogueName(key === 'lease_end' && isDeadline(type) ? 'lease' : key, subject);

const isDeadline = (type: IssueType) => type === 'expired' || type === 'expiring';

export const issueTitle = (issue: Titled) =>
  issue.issue_type === 'manual_task'
    ? issue.subject
    : translate(`assetAssurance.issueQueue.titles.${issue.issue_type}`, {
        values: { subject: subjectOf(issue) }
      });

/** Where it lies; some tasks are about the whole portfolio. */
export const placeOf = ({ entity_id: id, entity_name: name }: PortfolioIssue) =>
  id ? name : translate('assetAssurance.issueQueue.wholePortfolio');

// ---- Dates

export type DueState = 'none' | 'overdue' | 'today' | 'upcoming' | 'later' | 'done';
const soonDays = 10;
const dayLength = 86_400_000;

type Due = Pick<PortfolioIssue, 'due_at' | 'closed_at'>;

/** Days from today, as calendars count them. */
const daysUntil = (moment: string) =>
  Math.round((Date.parse(localDay(new Date(moment))) - Date.parse(localDay())) / dayLength);

export function dueStateOf({ due_at: due, closed_at: closed }: Due): DueState {
  if (!due) return 'none';
  if (closed) return 'done';
  const days = daysUntil(due);
  if (days < 0) return 'overdue';
  if (days === 0) return 'today';
  return days <= soonDays ? 'upcoming' : 'later';
}

export function dueLabel(issue: Due) {
  const state = dueStateOf(issue);
  if (state === 'today') return translate('assetAssurance.issueQueue.due.today');
  if (state !== 'overdue' && state !== 'upcoming') return formatDate(issue.due_at);
  return translate(`assetAssurance.issueQueue.due.${state}`, {
    values: { days: Math.abs(daysUntil(issue.due_at!)) }
  });
}

/** Somebody should look at it today. */
export const isUrgent = (issue: PortfolioIssue) => ['overdue', 'today'].includes(dueStateOf(issue));

// ---- Weight and status

const priorityOf = ({ severity }: PortfolioIssue) =>
  translate(`assetAssurance.issueQueue.priorities.${severity}`);
/** What draws the eye in the list and in the task. */
export const priorityMark = (issue: PortfolioIssue) =>
  ({
    icon: 'lucide:flag',
    label: priorityOf(issue),
    tone: issue.severity === 'critical' ? 'red' : issue.severity === 'error' ? 'orange' : 'neutral'
  }) as const;

export const statusIcons: Record<IssueStatus, IconName> = {
  open: 'lucide:circle-dashed',
  in_review: 'lucide:hourglass',
  resolved: 'lucide:circle-check',
  waived: 'lucide:ban',
  superseded: 'lucide:history'
};
export const statusOf = ({ status }: PortfolioIssue) =>
  translate(`assetAssurance.issueQueue.statuses.${status}`);

/** Where the source can't be shown: who has made the task, or that nothing is known yet. */
export const sourceOf = ({ issue_type: type, source_name: name }: PortfolioIssue) =>
  name ||
  translate(
    type === 'manual_task' ? 'assetAssurance.issueQueue.manual' : 'assetAssurance.issueQueue.noSource'
  );
