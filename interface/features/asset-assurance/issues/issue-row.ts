import type { ComponentProps } from 'svelte';
import type { PortfolioIssue } from '#contract/assurance-issues.ts';
import { formatDate } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import IssueDue from './IssueDue.svelte';
import IssueMark from './IssueMark.svelte';
import IssueName from './IssueName.svelte';
import IssueOwner from './IssueOwner.svelte';
import SourceLink from './SourceLink.svelte';
import { issueTitle, placeOf, priorityMark, sourceOf, statusIcons, statusOf } from './words.ts';

/** A task in the list. Of thousands only those in sight need their words. */
export class IssueRow {
  readonly id: string;
  readonly issue: PortfolioIssue;

  constructor(issue: PortfolioIssue) {
    this.id = issue.id;
    this.issue = issue;
  }

  get task() {
    const { issue } = this;
    const title = issueTitle(issue);
    const isBlocking = issue.is_blocking && !issue.closed_at;
    const place = placeOf(issue);
    // Many places lack the same.
    return { component: IssueName, text: `${title} ${place}`, props: { title, place, isBlocking } };
  }
  get priority() {
    return { ...markOf(priorityMark(this.issue)), rank: weights.indexOf(this.issue.severity) };
  }
  get proof() {
    return markOf(
      this.issue.verification_status === 'verified'
        ? {
            icon: 'lucide:circle-check',
            label: translate('assetAssurance.issueQueue.verified'),
            tone: 'green'
          }
        : {
            icon: 'lucide:triangle-alert',
            label: translate('assetAssurance.issueQueue.provisional'),
            tone: 'orange'
          }
    );
  }
  get owner() {
    const { owner_name: name } = this.issue;
    return { component: IssueOwner, text: name, props: { name } };
  }
  get due() {
    const { issue } = this;
    return issue.due_at && { component: IssueDue, text: formatDate(issue.due_at), props: { issue } };
  }
  get source() {
    return { component: SourceLink, text: sourceOf(this.issue), props: { issue: this.issue } };
  }
  get status() {
    return markOf({ icon: statusIcons[this.issue.status], label: statusOf(this.issue) });
  }
  get description() {
    return this.issue.source_quote;
  }
}

const weights: PortfolioIssue['severity'][] = ['info', 'warning', 'error', 'critical'];

const markOf = (mark: ComponentProps<typeof IssueMark>) => ({
  component: IssueMark,
  text: mark.label,
  props: mark
});
