import {
  createShareWorkflow,
  listShareWorkflows,
  updateShareWorkflow,
  type ShareWorkflow
} from '#contract/share-workflows.ts';
import type { MailPerson } from '#contract/email.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { RecordWriter } from '#core/record-writer.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { ruleFailures } from './failures.ts';
import { startForm, buildShareWorkflowPayload, type RuleForm } from './rule-form.ts';
import type { Automations } from './store.svelte.ts';

type Sent = ReturnType<typeof buildShareWorkflowPayload>;
type Stored = { id: string; version: number; workflow: ShareWorkflow };

const toStored = ({ workflow }: { workflow: ShareWorkflow }): Stored => ({
  id: String(workflow.id),
  version: workflow.version,
  workflow
});

/** A rule while it is built: in the editor, by a template's steps, or from the place where it will act. */
export class RuleEditor {
  form = $state() as RuleForm;
  isSaving = $state(false);
  /** None while the rule is new. */
  readonly rule?: ShareWorkflow;

  readonly #automations: Automations;
  readonly #writer: RecordWriter<Sent, Stored>;
  readonly #changes = new FormChanges(() => this.form);
  /** The address that couldn't be added, if there is one. */
  #adding: Promise<string | undefined> = Promise.resolve(undefined);

  constructor(automations: Automations, rule?: ShareWorkflow, form = startForm(rule)) {
    // Whoever mends a rule that has stopped by itself wants it to run.
    if (rule?.paused_reason) form.is_active = true;
    this.#automations = automations;
    this.rule = rule;
    this.form = form;
    this.#changes.start();
    this.#writer = new RecordWriter<Sent, Stored>(
      {
        create: async (body) => toStored(await apiClient.call(createShareWorkflow, { body })),
        update: async (shareWorkflowId, body) =>
          toStored(await apiClient.call(updateShareWorkflow, { params: { shareWorkflowId }, body }))
      },
      rule && { id: String(rule.id), version: rule.version },
      new OwnChanges<RuleForm, Stored>({
        read: async (id) => {
          const { workflows } = await apiClient.call(listShareWorkflows);
          const workflow = workflows.find((known) => String(known.id) === id);
          return workflow && toStored({ workflow });
        },
        formOf: ({ workflow }) => startForm(workflow),
        labels: {
          name: 'common.name',
          trigger_types: 'automations.builder.when',
          scope: 'automations.builder.when',
          contact_ids: 'automations.builder.recipients',
          group_ids: 'automations.builder.recipients',
          expires_in: 'automations.links.expiry',
          password: 'automations.links.password',
          notify_internally: 'automations.links.notify'
        },
        written: () => $state.snapshot(this.form) as RuleForm,
        fill: (latest) => (this.form = latest),
        started: () => this.#changes.start()
      })
    );
  }

  isChanged = () => this.#changes.exist();
  mayClose = () => !this.isSaving && this.#changes.mayBeLost();

  /**
   * Whoever is new becomes a contact at once, and a recipient as soon as the form may change. Answers the address with
   * which that failed.
   */
  addPeople(people: MailPerson[], mayChange: Promise<void>) {
    const before = this.#adding;
    const adding = this.#add(people, mayChange);
    this.#adding = Promise.all([before, adding]).then((failed) => failed.find(Boolean));
    return adding;
  }

  async #add(people: MailPerson[], mayChange: Promise<void>) {
    let failed: string | undefined;
    for (const person of people) {
      try {
        const { id } = await this.#automations.findOrAdd(person);
        await mayChange;
        if (!this.form.contact_ids.includes(id)) this.form.contact_ids = [...this.form.contact_ids, id];
      } catch (error) {
        failed = person.email;
        reportFailedDeed('automations.recipients.notAdded', error, ruleFailures);
      }
    }
    return failed;
  }

  /** Whether everybody who was typed is a recipient by now: a click on "save" also ends the typing. */
  async hasAdded() {
    const failed = await this.#adding;
    this.#adding = Promise.resolve(undefined);
    return !failed;
  }

  /** Answers the rule once it is safe. */
  async save(): Promise<ShareWorkflow | undefined> {
    if (this.isSaving) return;
    this.isSaving = true;
    try {
      const payload = buildShareWorkflowPayload($state.snapshot(this.form) as RuleForm);
      const { workflow } = await whileSaving(this.#writer.write(payload));
      this.#automations.keep(workflow);
      this.#changes.start();
      reportSuccess(this.rule ? 'automations.done.saved' : 'automations.done.created');
      return workflow;
    } catch (error) {
      reportFailedDeed('automations.failures.notSaved', error, ruleFailures);
    } finally {
      this.isSaving = false;
    }
  }
}
