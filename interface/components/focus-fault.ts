import { tick } from 'svelte';

/** Takes the user to the first field that he has to mend, as soon as the form shows its faults. */
export async function focusFault(form: HTMLElement) {
  await tick();
  form.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus();
}
