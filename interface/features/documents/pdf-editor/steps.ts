import { AnnotationPlugin, type TrackedAnnotation } from '@embedpdf/plugin-annotation/svelte';
import { HistoryPlugin, HistoryPluginPackage, type HistoryCapability } from '@embedpdf/plugin-history/svelte';
import { isSame } from './notes.ts';

/**
 * The viewer's history. By itself it also keeps what changed nothing, such as a touch of a handle or an answer given once more:
 * a step back would seem to do nothing.
 */
export class Steps extends HistoryPlugin {
  protected override buildCapability(): HistoryCapability {
    const history = super.buildCapability();
    const notesOf = (documentId: string) =>
      this.registry
        .getPlugin<AnnotationPlugin>(AnnotationPlugin.id)!
        .provides()
        .forDocument(documentId)
        .getState().byUid;
    return {
      ...history,
      forDocument: (documentId) => {
        const steps = history.forDocument(documentId);
        return {
          ...steps,
          register: (step, topic) => {
            const before = notesOf(documentId);
            step.execute();
            if (areSame(before, notesOf(documentId))) return;
            let isDone = true;
            const execute = () => void (isDone ? (isDone = false) : step.execute());
            steps.register({ ...step, execute }, topic);
          }
        };
      }
    };
  }
}

type Notes = Record<string, TrackedAnnotation | undefined>;

function areSame(before: Notes, after: Notes) {
  return Object.keys({ ...before, ...after }).every((id) => {
    const [one, other] = [before[id], after[id]];
    if (one === other) return true;
    const isGone = one?.commitState === 'deleted';
    return one && other && isGone === (other.commitState === 'deleted') && isSame(one.object, other.object);
  });
}

export const StepsPackage: typeof HistoryPluginPackage = {
  ...HistoryPluginPackage,
  create: (registry) => new Steps(Steps.id, registry)
};
