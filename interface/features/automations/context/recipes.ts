/*
 * Matches the recipes that the service offers with the texts of this page, and starts a rule from
 * one. `knownRecipes` comes first, since the other functions build their texts from the `name` it
 * adds. A recipe can then be compared with existing rules, opened as a form filled from its
 * preset, or handed over to the page of another engine.
 */
import type {
  AutomationRecipe,
  ContextAutomation,
  ShareTriggerType,
  ShareWorkflow
} from '#contract/share-workflows.ts';
import type { EmailRuleForm } from '#contract/email-rules.ts';
import type { AutomationPlace } from '#core/context-automations.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { automationAddresses } from '../addresses.ts';
import { handOverMailRule } from '../mail-rule-draft.ts';
import { startForm } from '../rule-form.ts';

const names = [
  'invoiceApproved',
  'invoiceCreated',
  'documentArchived',
  'fileUploaded',
  'mailToDrive',
  'accountant'
] as const;
/** A newer service may know recipes that this page has no words for. */
export const knownRecipes = (recipes: AutomationRecipe[]) =>
  recipes.flatMap((recipe) => {
    // Finding the name in the list, instead of taking `recipe.id`, narrows it to these literals,
    // from which the message keys are built.
    const name = names.find((known) => known === recipe.id);
    return name ? [{ ...recipe, name }] : [];
  });
export type Recipe = ReturnType<typeof knownRecipes>[number];

export const recipeTitle = ({ name }: Recipe) => translate(`contextualAutomations.recipes.${name}`);
export const recipeText = ({ name }: Recipe) => translate(`contextualAutomations.recipes.${name}Description`);

/**
 * Order doesn't matter, and a missing list counts as an empty one. The lengths are compared
 * because `every` looks one way only: ['a'] would otherwise match ['a', 'b']. Both lists are
 * expected without duplicates.
 */
const holdSame = (one: readonly string[] = [], other: readonly string[] = []) =>
  one.length === other.length && one.every((member) => other.includes(member));

/** Whether a recipe stands for this rule, which others than its managers see without its scope. */
const workflowMatchesRecipe = (
  { can_manage: canManage, trigger_types: triggers, scope }: ShareWorkflow,
  { engine, preset }: Recipe
) =>
  engine === 'share' &&
  canManage &&
  holdSame(preset.trigger_types, triggers) &&
  holdSame(preset.scope?.document_type_ids, scope.document_type_ids) &&
  holdSame(preset.scope?.folder_ids, scope.folder_ids) &&
  holdSame(preset.scope?.invoice_types, scope.invoice_types) &&
  (preset.scope?.invoice_direction ?? '') === (scope.invoice_direction ?? '');

/** Whether a recipe would only make something a second time. */
export const isMade = (recipe: Recipe, running: ContextAutomation[], rules: ShareWorkflow[]) =>
  rules.some((rule) => workflowMatchesRecipe(rule, recipe)) ||
  (recipe.engine === 'accountant_delivery' && running.some(({ engine }) => engine === recipe.engine));

export const startFromRecipe = (recipe: Recipe, { label }: AutomationPlace) =>
  startForm({
    name: translate('contextualAutomations.ruleName', {
      values: { recipe: recipeTitle(recipe), place: label }
    }),
    trigger_types: recipe.preset.trigger_types as ShareTriggerType[],
    scope: recipe.preset.scope
  });

/** Recipes of other engines are completed on pages of their own. */
export function handOver(recipe: Recipe) {
  // This engine takes no draft: the address alone leads to its settings.
  if (recipe.engine === 'accountant_delivery') return automationAddresses.accountant();
  const { actions, apply_to, inbox_ids } = recipe.preset;
  // The draft is stored before the address is answered, so it is there when the caller opens that
  // page.
  handOverMailRule({
    name: recipeTitle(recipe),
    rationale: recipeText(recipe),
    actions: actions as EmailRuleForm['actions'],
    apply_to: apply_to as EmailRuleForm['apply_to'],
    inbox_ids,
    source: 'contextual_recipe'
  });
  return automationAddresses.mailRules();
}
