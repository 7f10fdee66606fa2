import {
  createPluginRegistration as use,
  type BasePlugin,
  type PluginBatchRegistrations,
  type PluginRegistry
} from '@embedpdf/core';
import { PdfAnnotationSubtype, type PdfAnnotationObject, type PdfDocumentObject } from '@embedpdf/models';
import {
  LockModeType,
  type AnnotationPlugin,
  type AnnotationToolOverride
} from '@embedpdf/plugin-annotation/svelte';
import {
  DocumentManagerPluginPackage,
  type DocumentManagerPlugin
} from '@embedpdf/plugin-document-manager/svelte';
import { ExportPluginPackage, type ExportPlugin } from '@embedpdf/plugin-export/svelte';
import type { HistoryPlugin } from '@embedpdf/plugin-history/svelte';
import { InteractionManagerPluginPackage } from '@embedpdf/plugin-interaction-manager/svelte';
import { RedactionPluginPackage, type RedactionPlugin } from '@embedpdf/plugin-redaction/svelte';
import { RenderPluginPackage } from '@embedpdf/plugin-render/svelte';
import { ScrollPluginPackage, type ScrollPlugin } from '@embedpdf/plugin-scroll/svelte';
import { SearchPluginPackage, type SearchPlugin } from '@embedpdf/plugin-search/svelte';
import { SelectionPluginPackage } from '@embedpdf/plugin-selection/svelte';
import { ViewportPluginPackage } from '@embedpdf/plugin-viewport/svelte';
import { ZoomMode, ZoomPluginPackage, type ZoomPlugin } from '@embedpdf/plugin-zoom/svelte';
import { nameApart, openPdf, savePdf } from '#documents/pdf/pdf-objects.ts';
import { Forms, FormsPackage } from './forms.ts';
import { StepsPackage } from './steps.ts';
import { noWords } from './text-styles.ts';
import { fieldTools, type Tool } from './tools.ts';
import type { ViewerEngine } from './viewer-engine.ts';

/** Each stroke counts at once: what waits for a further one would be lost with the next tool. */
const behavior: object = { commitDelay: 0 };
const strokeWidth = 2;
const tools: AnnotationToolOverride[] = [
  { id: 'highlight', defaults: { strokeColor: '#ffd83d', color: '#ffd83d' } },
  { id: 'ink', behavior, defaults: { strokeColor: '#155aa7', color: '#155aa7', strokeWidth } },
  { id: 'inkHighlighter', behavior },
  ...['square', 'circle', 'line', 'lineArrow'].map((id) => ({ id, defaults: { strokeWidth } })),
  { id: 'textComment', categories: ['textComment'] },
  {
    id: 'freeText',
    categories: ['freeText'],
    // The editor itself knows which text is being typed.
    behavior: { editAfterCreate: false, selectAfterCreate: true },
    defaults: { contents: noWords, fontColor: '#0f252a', fontSize: 12 },
    // The box stands around the point that was clicked, and text begins at its left. It grows with the words.
    clickBehavior: { enabled: true, defaultSize: { width: 12, height: 18 }, defaultContent: noWords }
  }
];

/** Signatures and buttons, which the engine could neither change nor bring back. */
const fixed = 'fixed';
/** Fields are filled in while they are locked, and moved or changed otherwise. */
export const fillingForms = { type: LockModeType.Include, categories: ['form', fixed] };
export const designingForms = { type: LockModeType.Include, categories: [fixed] };
/** Whoever draws something means the page, whatever lies there. Only what he makes with the same tool he may touch. */
const touchable: Partial<Record<Tool, string>> = {
  freeText: 'freeText',
  textComment: 'textComment',
  redact: 'redaction',
  ...Object.fromEntries(fieldTools.map((tool) => [tool, 'form']))
};
export const drawingWith = (tool: Tool) => ({
  type: LockModeType.Exclude,
  categories: [touchable[tool] ?? ''].filter(Boolean)
});

export const viewerPlugins = (author: string, { notes }: ViewerEngine): PluginBatchRegistrations => [
  use(DocumentManagerPluginPackage),
  use(ViewportPluginPackage, { viewportGap: 16 }),
  use(ScrollPluginPackage, { defaultPageGap: 16 }),
  use(RenderPluginPackage),
  use(InteractionManagerPluginPackage),
  use(SelectionPluginPackage),
  use(StepsPackage),
  use(notes, {
    annotationAuthor: author,
    selectAfterCreate: false,
    locked: fillingForms,
    tools
  }),
  use(RedactionPluginPackage, { drawBlackBoxes: true, useAnnotationMode: true }),
  use(FormsPackage),
  use(SearchPluginPackage, { showAllResults: true }),
  use(ExportPluginPackage),
  use(ZoomPluginPackage, { defaultZoomLevel: ZoomMode.Automatic })
];

const provided = <Plugin extends BasePlugin>(registry: PluginRegistry, id: string) =>
  registry.getPlugin<Plugin>(id)!.provides() as ReturnType<NonNullable<Plugin['provides']>>;

export const documentsOf = (registry: PluginRegistry) =>
  provided<DocumentManagerPlugin>(registry, 'document-manager');
export const annotationsOf = (registry: PluginRegistry) => provided<AnnotationPlugin>(registry, 'annotation');

/** Until the viewer says it, or for so long that it won't any more. */
const whenSaid = <Event>(
  listen: (listener: (event: Event) => void) => () => void,
  isMeant: (event: Event) => boolean,
  longest: number
) =>
  new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stop();
      resolve();
    };
    const timer = setTimeout(end, longest);
    const stop = listen((event) => {
      if (isMeant(event)) end();
    });
  });

/** Until then there is nothing that could be scrolled or touched. In a window that nobody sees it may never come. */
export const onceLaidOut = (registry: PluginRegistry, documentId: string) =>
  whenSaid(
    provided<ScrollPlugin>(registry, 'scroll').onLayoutReady,
    (event) => event.documentId === documentId,
    2000
  );

/**
 * What is drawn or typed before the viewer has read all annotations of the file is gone once it has. On a busy machine that
 * takes long, since the engine draws all pages first.
 */
const annotationsRead = ({ annotations }: Viewer) =>
  whenSaid(annotations.onAnnotationEvent, ({ type }) => type === 'loaded', 120_000);

/** Opens a PDF, where needed with other names for its notes: those of one name the viewer would change and delete together. */
export async function openIn(registry: PluginRegistry, pdf: Uint8Array): Promise<PdfDocumentObject> {
  const documents = documentsOf(registry);
  const open = async (bytes: Uint8Array) => {
    const documentId = crypto.randomUUID();
    const file = { buffer: bytes.slice().buffer, name: 'document.pdf', documentId };
    const { task } = await documents.openDocumentBuffer(file).toPromise();
    const document = await task.toPromise();
    if (!document.isEncrypted) await annotationsRead(viewerOf(registry, documentId));
    return document;
  };
  const document = await open(pdf);
  const names = Object.values(viewerOf(registry, document.id).annotations.getState().pages).flat();
  if (new Set(names).size === names.length) return document;
  try {
    const copy = await openPdf(pdf);
    nameApart(copy);
    const apart = await open(await savePdf(copy));
    await documents.closeDocument(document.id).toPromise();
    return apart;
  } catch (error) {
    console.warn('Notes of one name could not be told apart', error);
    return document;
  }
}

/** What the viewer's tools lack: a white box without a border, and one by which it knows the fields that none of them makes. */
export function addTools(registry: PluginRegistry) {
  const annotations = annotationsOf(registry);
  const square = annotations.getTool('square')!;
  const defaults = { ...square.defaults, color: '#ffffff', strokeColor: '#ffffff', strokeWidth: 0 };
  // Once drawn, it is a square like any other.
  annotations.addTool({ ...square, id: 'cover', matchScore: () => 0, defaults });
  const matchScore = ({ type }: PdfAnnotationObject) => (type === PdfAnnotationSubtype.WIDGET ? 1 : 0);
  annotations.addTool({ ...square, id: fixed, categories: [fixed], matchScore });
}

/** What the viewer can do with one document. */
export const viewerOf = (registry: PluginRegistry, documentId: string) => ({
  annotations: annotationsOf(registry).forDocument(documentId),
  copy: provided<ExportPlugin>(registry, 'export').forDocument(documentId),
  fields: provided<Forms>(registry, Forms.id).forDocument(documentId),
  forms: registry.getPlugin<Forms>(Forms.id)!,
  history: provided<HistoryPlugin>(registry, 'history').forDocument(documentId),
  redaction: provided<RedactionPlugin>(registry, 'redaction').forDocument(documentId),
  scroll: provided<ScrollPlugin>(registry, 'scroll').forDocument(documentId),
  search: provided<SearchPlugin>(registry, 'search').forDocument(documentId),
  zoom: provided<ZoomPlugin>(registry, 'zoom').forDocument(documentId)
});
export type Viewer = ReturnType<typeof viewerOf>;
