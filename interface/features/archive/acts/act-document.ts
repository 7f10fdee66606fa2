/*
 * Turns an act, of which only the id is required, into a PDF document entry, filling in a name and
 * a type where they are missing.
 */
import type { InternalAct } from '#contract/internal-acts.ts';
import { getInternalActPdf } from '#contract/internal-acts.ts';
import { fillPath } from '#contract/endpoint.ts';
import { translate } from '#core/language.svelte.ts';

/** A stored act as the document panel shows it. */
export function toActDocument(act: Partial<InternalAct> & Pick<InternalAct, 'id'>) {
  // An empty name falls back to the title. Trimming comes before the test for the ending, so
  // "Odluka " becomes "Odluka.pdf".
  const name = (act.name || translate('internalAct.title')).trim();
  const id = `internal-act:${act.id}`;
  // The act is spread first, so that the prefixed id and the completed name below replace its own.
  return {
    ...act,
    id,
    document_id: id,
    internal_act_id: String(act.id),
    name: /\.pdf$/i.test(name) ? name : `${name}.pdf`,
    file_type: 'pdf',
    mime_type: act.content_type || 'application/pdf',
    preview_content_path: fillPath(getInternalActPdf.path, { actId: String(act.id) }),
    is_generated: true,
    has_file: true
  };
}
