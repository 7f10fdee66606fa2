import { onDestroy } from 'svelte';
import { afterNavigate, beforeNavigate, goto } from '$app/navigation';
import { navigating, page } from '$app/state';
import { confirmDialog } from './confirm.svelte.ts';
import { translate } from './language.svelte.ts';
import { writtenText } from './own-changes.ts';
import { savings } from './savings.svelte.ts';

type OpenForm = { isChanged: () => boolean; besidePages?: boolean };

const openForms = new Set<OpenForm>();

/**
 * Asks before unsaved changes are left behind; before the window closes the browser asks in its own words.
 * What lies beside the company's pages keeps its changes until the company itself is left.
 */
export function askBeforeLeaving(isChanged: () => boolean, { besidePages = false } = {}) {
  const form = { isChanged, besidePages };
  openForms.add(form);
  onDestroy(() => openForms.delete(form));
}

/** Where the user wants to go, as long as a form holds him back. */
let wish: { url: URL; steps: number; leavesCompany: boolean } | undefined;
/** He is on his way there, and has given up what he hadn't saved. */
let isFree = false;

/** Watches over the forms of all pages. */
export function guardForms() {
  beforeNavigate((navigation) => {
    const { to, willUnload, cancel } = navigation;
    const leavesCompany = willUnload || !(to?.params && 'region' in to.params);
    const leavesPage = willUnload || to?.url.pathname !== page.url.pathname;
    // A form that is saved may lead on by itself.
    const isSaving = leavesPage && navigation.type !== 'goto' && savings.ofThose(leavesCompany).length > 0;
    if (isFree || !(isSaving || holdsEdits(leavesCompany))) return;
    cancel();
    if (willUnload || !to) return;
    const isHeld = wish !== undefined;
    wish = { url: to.url, steps: navigation.type === 'popstate' ? navigation.delta : 0, leavesCompany };
    if (!isHeld) void followWish();
  });
  afterNavigate(() => (isFree = false));
}

const holdsEdits = (leavesCompany: boolean) =>
  [...openForms].some((form) => (leavesCompany || !form.besidePages) && form.isChanged());

async function followWish() {
  const isSaved = await savings.end(wish!.leavesCompany);
  isFree = isSaved && (!holdsEdits(wish!.leavesCompany) || (await askToDiscard()));
  const { url, steps } = wish!;
  wish = undefined;
  if (!isFree) return;
  // A step back stays one: from a new entry, the next step back would lead into the form again.
  if (steps) history.go(steps);
  else await goto(url);
}

/**
 * Whether the next page is on its way, which takes long on a slow line. Nobody asks any more before this one is gone, so
 * nothing may be written in it.
 */
export const isLeavingPage = () =>
  Boolean(navigating.to) && navigating.to?.url.pathname !== page.url.pathname;

/** For a form that leads on once it is saved: who has gone elsewhere meanwhile stays there. */
export function gotoFromHere(): typeof goto {
  let isHere = true;
  onDestroy(() => (isHere = false));
  return async (...place) => {
    if (isHere && !wish && !isLeavingPage()) await goto(...place);
  };
}

/** What lies beside the pages, such as open documents, and may hold edits of the company. */
type Companion = OpenForm & {
  /** Asks before the company or the session is left; it answers false when the user stays. */
  mayLeave: () => Promise<boolean>;
};
const companions = new Set<Companion>();

export function askBeforeLeavingCompany(companion: Companion) {
  companions.add(companion);
  return () => void companions.delete(companion);
}

export const holdsChanges = () => [...openForms, ...companions].some(({ isChanged }) => isChanged());

/** For ends that aren't the way to another page: without a session, nothing can be saved any more. */
export async function mayLeaveCompany() {
  if (!(await savings.end(true))) return false;
  for (const { mayLeave } of companions) if (!(await mayLeave())) return false;
  if (holdsChanges() && !(await askToDiscard())) return false;
  openForms.clear();
  return true;
}

/**
 * Answers whether a form may be closed or filled anew. What it is saving comes first: where that fails, the user stays.
 * A form inside a page or a panel gives its own name.
 */
export async function mayLose(isChanged: () => boolean, form?: string) {
  return !isChanged() || ((await savings.end()) && (!isChanged() || askToDiscard(form)));
}

function askToDiscard(form = shownForm()) {
  return confirmDialog({
    title: translate('confirm.leaveTitle'),
    message: form ? translate('confirm.leaveForm', { values: { form } }) : translate('confirm.leaveMessage'),
    confirmText: translate('confirm.leave'),
    cancelText: translate('confirm.stay'),
    danger: true
  });
}

/** By the name that the user reads above it: of the topmost dialog, else of the page. */
function shownForm() {
  const dialog = [...document.querySelectorAll('[role="dialog"]:has(h2)')].at(-1);
  return (dialog?.querySelector('h2') ?? document.querySelector('h1'))?.textContent?.trim() ?? '';
}

/** Knows whether a form has changed since it was opened, and asks before that is lost. */
export class FormChanges {
  readonly #read: () => unknown;
  #opened = '';

  constructor(read: () => unknown) {
    this.#read = read;
  }

  /** To be called once the form is filled. */
  start() {
    this.#opened = this.written();
  }

  /**
   * For a form that stays open while it is saved: `fill` shows what the service has stored, unless the user has typed
   * on since it was `sent`.
   */
  settle(sent: string, fill: () => void) {
    if (this.written() === sent) {
      fill();
      this.start();
    } else this.#opened = sent;
  }

  exist = () => this.written() !== this.#opened;
  mayBeLost = () => mayLose(this.exist);

  /** What the form holds now. */
  written() {
    return writtenText(this.#read());
  }
}
