import {
  addDocumentComment,
  getLibraryDocument,
  libraryColumns,
  listDocumentComments,
  listDocumentHistory,
  listDocumentRelations,
  listLibrary,
  tagDocuments,
  type LibraryDocument,
  type libraryStatuses
} from '#contract/archive-documents.ts';
import type { Answer } from '#contract/endpoint.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { codeOf, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { Operation } from '#core/operation.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { documentPanels } from '#features/documents/index.ts';

type Status = (typeof libraryStatuses)[number];
export type LibraryFilters = { typeId: string; status: Status | ''; tag: string };

/** The name of a tag as it is stored, whatever was typed before it. */
export const readTag = (text: string) => text.replace(/^[\s#]+/, '').trim();

/** All that the company has archived, and the one document that is looked at closely. */
export class DocumentLibrary {
  opened = $state.raw<LibraryDocument>();
  /** The address names a document that isn't there any more. */
  isUnavailable = $state(false);
  /** Of two that are chosen quickly one after the other, the second one stays. */
  #wanted?: string;

  readonly list = new ServerList<LibraryDocument, LibraryFilters>({
    name: 'archive-documents',
    noFilters: { typeId: '', status: '', tag: '' },
    sorts: libraryColumns,
    start: { sort: { column: 'created', direction: 'desc' } },
    load: async ({ page, perPage, search, sort, filters }, signal) => {
      const { items, total } = await apiClient.call(listLibrary, {
        query: {
          page,
          per_page: perPage,
          search: search.trim() || undefined,
          type_id: filters.typeId || undefined,
          status: filters.status || undefined,
          tag: filters.tag || undefined,
          sort: libraryColumns.find((column) => column === sort?.column),
          direction: sort?.direction
        },
        signal
      });
      return { rows: items, total };
    }
  });

  readonly tagging = new DialogForm(
    { ids: [] as string[], tags: '' },
    {
      findFault: ({ tags }) =>
        tags.split(',').some(readTag) ? undefined : { field: 'tags', text: 'forms.requiredField' },
      send: ({ ids, tags }) =>
        apiClient.call(tagDocuments, { body: { ids, add: tags.split(',').map(readTag).filter(Boolean) } }),
      done: () => {
        reportSuccess('success.updated');
        this.list.selection.clear();
        return this.refresh();
      }
    }
  );

  open = (document: LibraryDocument) => {
    this.#wanted = document.id;
    this.opened = document;
  };

  /** For what isn't in the list now: another document that is related, or the one that an address names. */
  openById = async (documentId: string, signal?: AbortSignal) => {
    this.#wanted = documentId;
    this.isUnavailable = false;
    try {
      const document = await apiClient.call(getLibraryDocument, { params: { documentId }, signal });
      if (this.#wanted === documentId) this.opened = document;
    } catch (error) {
      if (signal?.aborted || this.#wanted !== documentId) return;
      if (codeOf(error) === 'NOT_FOUND') this.isUnavailable = true;
      else reportFailedDeed('errors.loadingDocument', error);
    }
  };

  close = () => {
    this.#wanted = undefined;
    this.opened = undefined;
  };

  async changeTags(document: LibraryDocument, change: { add?: string[]; remove?: string[] }) {
    await apiClient.call(tagDocuments, { body: { ids: [document.id], ...change } });
    await this.refresh();
  }

  async refresh() {
    await Promise.all([this.list.load(), this.#wanted && this.openById(this.#wanted)]);
  }
}

/** What belongs to one document. Each part comes by itself; missing until then. */
export class DocumentContext {
  history = $state.raw<Answer<typeof listDocumentHistory>>();
  relations = $state.raw<Answer<typeof listDocumentRelations>>();
  comments = $state.raw<Answer<typeof listDocumentComments>>();

  #documentId = '';

  load = async (documentId: string, signal: AbortSignal) => {
    this.#documentId = documentId;
    const options = { params: { documentId }, signal };
    Object.assign(this, { history: undefined, relations: undefined, comments: undefined });
    await Promise.all([
      this.loadHistory(documentId, signal),
      apiClient.call(listDocumentRelations, options).then((answer) => (this.relations = answer)),
      apiClient.call(listDocumentComments, options).then((answer) => (this.comments = answer))
    ]);
  };

  loadHistory = async (documentId: string, signal?: AbortSignal) => {
    const history = await apiClient.call(listDocumentHistory, { params: { documentId }, signal });
    if (documentId === this.#documentId) this.history = history;
  };

  /** By document: a lost answer about one must not hinder a comment on the next. */
  readonly #commenting: Record<string, Operation<string>> = {};

  comment = async (documentId: string, text: string) => {
    const commenting = (this.#commenting[documentId] ??= new Operation());
    const comment = await commenting.send(text, (sent, operation_id) =>
      apiClient.call(addDocumentComment, { params: { documentId }, body: { text: sent, operation_id } })
    );
    if (documentId === this.#documentId) this.comments = [...(this.comments ?? []), comment];
  };
}

/** The file itself, beside the list. */
export const openFile = ({ id, node_id, original_name, mime_type, size_bytes }: LibraryDocument) =>
  documentPanels.open(
    { id, node_id, document_id: id, name: original_name, mime_type, size_bytes },
    'document',
    {
      readOnly: true
    }
  );
