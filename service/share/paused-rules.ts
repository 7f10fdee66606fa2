import { notifyOn } from '../notifications/notify.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The service has paused a rule that sends or files documents, since it can't do its work any more. */
    'rule.paused': {
      companyId: string;
      name: string;
      /** Who can mend it, and where. */
      receivers: string[];
      path: string;
      groupKey: string;
    };
  }
}

notifyOn('rule.paused', {
  type: 'workflow_paused',
  title: 'notifications.events.workflowPaused',
  company: ({ companyId }) => companyId,
  receivers: ({ receivers }) => receivers,
  groupKey: ({ groupKey }) => groupKey,
  content: ({ name, path }) => ({ subtitle: name, data: { path } })
});
