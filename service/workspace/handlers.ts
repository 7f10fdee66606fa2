import { getWorkspaceSummary } from '#contract/workspace.ts';
import { handle } from '../core/handle.ts';
import { quickActionsOf } from './quick-actions.ts';
import { storageOf } from './storage.ts';

handle(getWorkspaceSummary, ({ db, company }) => ({
  storage: storageOf(db, company.id),
  quick_actions: quickActionsOf(db, company)
}));
