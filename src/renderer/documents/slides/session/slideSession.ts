/**
 * The slides that are open in this window. Changes of a page are saved on this computer after a short delay, and the
 * main process sends them to the server. Requests run one after another, each with the revision from the last answer.
 */
import { createStore } from 'zustand';
import { createDebouncedRun } from '../../../../shared/async/debouncedRun.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { pause } from '../../../../shared/async/pause.ts';
import { createRetries } from '../../../../shared/async/retries.ts';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import type { DrawingChange, DrawingDocumentSaved } from '../../../../shared/channels/drawingDocument.ts';
import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import type { DrawingBackground } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { createPageCoordinateFrame } from '../../../../shared/drawing/pageSetup.ts';
import type { DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { i18n } from '../../../locales/index.ts';
import { pageTextsOf, unlockedOverlay } from '../canvas/overlay.ts';
import { isShownOnEveryPage } from '../canvas/titleBlock.ts';
import { noteClosingSlides, waitForClosingSlides } from './closingSlides.ts';
import { callDrawings } from './drawingCalls.ts';
import { CLOSED_SLIDES, type PageSource, type SlideState } from './slideState.ts';

type Unrevised<Change> = Change extends unknown ? Omit<Change, 'expectedRevision' | 'activePageId'> : never;
type OnPages = Unrevised<
  Exclude<
    DrawingChange,
    { operation?: undefined } | { operation: 'save-page' | 'save-preview' | 'save-master' | 'update-document' }
  >
>;

type PageFields = Pick<Extract<DrawingChange, { operation: 'save-page' }>, 'pageTitle' | 'chromeOverrides' | 'hidden'>;
type HeadFields = Pick<
  Extract<DrawingChange, { operation: 'update-document' }>,
  'title' | 'pageChrome' | 'editorState' | 'unsaved'
>;

const SAVE_TIMES = { delayMs: 350, maxWaitMs: 2_000 };
const PREVIEW_TIMES = { delayMs: 4_000, maxWaitMs: 30_000 };
const RETRY_DELAYS_MS = [2_000, 10_000, 30_000];
const CLOSE_RETRY_MS = 10_000;
/** A full disk, or one that can't be written at the moment. */
const DISK_ERROR = /^(?:E[A-Z]+|drawing_document_save_failed)$/;
const REVISION_CONFLICT = 'drawing_document_revision_conflict';
/** After these, the user decides which version to keep. */
const CONFLICTS = [
  'drawing_document_page_revision_conflict',
  'drawing_document_master_revision_conflict',
  REVISION_CONFLICT,
];

/** These change the list of pages, but not the content of the page that is shown. */
const KEEPS_PAGE: readonly OnPages['operation'][] = ['reorder-pages', 'delete-page'];
/** The page can't be saved until the user removes something. */
const TOO_LARGE = /^drawing_document_(?:overlay|page|master)_too_large$/;

export type SlideSession = ReturnType<typeof createSlideSession>;

export function createSlideSession(
  place: { documentSpace: DrawingSpace; id: string },
  { isReadOnly, ask = callDrawings }: { isReadOnly: boolean; ask?: typeof callDrawings },
) {
  const editToken = crypto.randomUUID();
  let mayEdit = !isReadOnly;
  const queue = createKeyedQueue();
  const store = createStore<SlideState>(() => CLOSED_SLIDES);
  const { getState: get, setState: set } = store;
  let source: PageSource | null = null;
  let isPageDirty = false;
  let isPreviewOld = false;
  /** The background that the user has chosen since the last save of the page. */
  let newBackground: DrawingBackground | null = null;
  /** True if a newer version could not be loaded, because changes could not be saved first. */
  let isReloadDue = false;
  let runningChanges = 0;
  /** The access of this window, apart from restrictions by the server. */
  let claimed: SlideState['access'] = 'readonly';
  const saveSoon = createDebouncedRun(() => void runQueued(savePage), SAVE_TIMES);
  const previewSoon = createDebouncedRun(() => void runQueued(() => savePage({ withPreview: true })), PREVIEW_TIMES);
  /** Changes that could not be saved, for example on a full disk, exist only in this window. A crash would lose them. */
  const retries = createRetries(() => void runQueued(savePage), RETRY_DELAYS_MS);

  const runQueued = <Result>(task: () => Promise<Result>): Promise<Result> => queue.run(place.id, task);
  const current = (): PublicDrawingDocument => {
    const { document } = get();
    if (!document) throw new Error('No document is open.');
    return document;
  };

  // Opening

  async function load(pageId?: string | null, { isMasterOpen = get().isMasterOpen } = {}): Promise<void> {
    const { document } = await ask('drawing-document:load', { ...place, editToken, pageId: pageId ?? null });
    isReloadDue = false;
    newBackground = null;
    isPageDirty = false;
    const saveState = document.recovered ? 'recovered' : 'saved';
    const canvasVersion = get().canvasVersion + 1;
    const access = accessUnder(get().server);
    set({ document, isMasterOpen, status: 'ready', error: null, saveState, canvasVersion, access });
    if (!document.pages.find(({ id }) => id === document.activePageId)?.thumbnailUrl) renewPreview();
  }

  function renewPreview(): void {
    isPreviewOld = true;
    if (get().access === 'editing') previewSoon.schedule();
  }

  const loadAgain = () => loadPageOrNext(get().document?.activePageId);

  /** If the page was deleted, for example by another user, loads the page that took its place, or else the first one. */
  async function loadPageOrNext(pageId?: string): Promise<void> {
    try {
      await load(pageId);
    } catch (error) {
      if (!pageId || codeOf(error) !== 'drawing_document_page_not_found') throw error;
      const { document } = await ask('drawing-document:load', { ...place, editToken, pageId: null });
      await load(nearestPageTo(pageId, get().document?.pages ?? [], document.pages));
    }
  }

  async function open(pageId?: string): Promise<void> {
    set({ status: 'loading' });
    try {
      await claim();
      // If the user opens the same slides again at once, their last changes are still being saved.
      await waitForClosingSlides(place.id);
      await runQueued(() => loadPageOrNext(pageId));
      void readServerStatus();
    } catch (error) {
      set({ status: 'failed', error: codeOf(error) ?? messageOf(error) });
    }
  }

  async function claim(): Promise<void> {
    if (!mayEdit) return;
    try {
      await ask('drawing-document:claim-edit', { ...place, editToken });
      claimed = 'editing';
    } catch (error) {
      if (codeOf(error) !== 'drawing_document_open_elsewhere') throw error;
      claimed = 'elsewhere';
    }
  }

  /** The main process does not report when another window closes the slides. */
  async function claimAgain(): Promise<void> {
    await claim().catch((error) => console.warn('[slides] no edit access:', error));
    await reload();
  }

  function accessUnder(server: DrawingServerStatus | null): SlideState['access'] {
    if (claimed !== 'editing') return claimed;
    return server?.state === 'locked' || server?.state === 'readonly' ? server.state : claimed;
  }

  async function readServerStatus(): Promise<void> {
    const answer = await ask('drawing-document:server-status', place).catch(() => null);
    if (answer) followServer(answer.status);
  }

  function followServer(server: DrawingServerStatus): void {
    if (server.documentId !== place.id) return;
    const { document, access } = get();
    set({ server });
    if (server.reload || (document && access !== accessUnder(server))) void reload();
  }

  /**
   * Loads the newest version, with the current right to edit. Unsaved changes are saved first. If that fails, they stay on
   * the canvas, and the user has to decide.
   */
  async function reload(): Promise<void> {
    isReloadDue = false;
    await withoutInput(async () => {
      isReloadDue = !(await flush({ isLeaving: accessUnder(get().server) !== 'editing' })) || isPageDirty;
      if (!isReloadDue) await runQueued(loadAgain).catch(showFailure);
    });
  }

  const hasDiskError = () => DISK_ERROR.test(get().error ?? '');

  function showFailure(error: unknown): void {
    console.warn('[slides]', error);
    const code = codeOf(error) ?? messageOf(error);
    set({ saveState: CONFLICTS.includes(code) ? 'conflict' : 'failed', error: code });
  }

  // Saving

  /**
   * After a page change, the canvas shows the previous page for a moment. That content must not be saved to the new
   * page.
   */
  const isOnCanvas = () => source?.canvasVersion() === get().canvasVersion;

  function changed(): void {
    if (get().access !== 'editing' || !isOnCanvas()) return;
    isPageDirty = true;
    isPreviewOld = true;
    // Every typed letter comes here, and the list of all pages must not render each time.
    if (get().saveState !== 'unsaved' || get().deletedPageId) set({ saveState: 'unsaved', deletedPageId: null });
    saveSoon.schedule();
    previewSoon.schedule();
  }

  /** Returns false if that failed. What the user types meanwhile is saved later. */
  async function savePage({ withPreview = false } = {}): Promise<boolean> {
    const { document, isMasterOpen, saveState, access } = get();
    const sendsPreview = withPreview && isPreviewOld && !isMasterOpen;
    if (!document || !source || !isOnCanvas() || saveState === 'conflict') return !isPageDirty;
    // Without edit access, changes from before it was lost are still saved. They end up in a copy.
    if (!isPageDirty && !(sendsPreview && access === 'editing')) return true;
    const previewDataUrl = sendsPreview ? source.preview() : null;
    if (!isPageDirty) {
      await savePreview(document, previewDataUrl);
      return true;
    }
    const { overlayJson, measure, viewport } = source.content();
    const { activePageId, pageRevision, masterPage } = document;
    const canvasBackground = newBackground;
    isPageDirty = false;
    if (sendsPreview) isPreviewOld = false;
    try {
      const answer = isMasterOpen
        ? await saveWithRevisionRetry(({ revision }) => ({
            operation: 'save-master',
            activePageId,
            overlayJson,
            expectedRevision: revision,
            // Not the latest one: if somebody else has changed the master page, the user has to decide.
            expectedMasterRevision: masterPage.revision,
          }))
        : await ask('drawing-document:save', {
            ...place,
            operation: 'save-page',
            pageId: activePageId,
            expectedPageRevision: pageRevision,
            overlayJson,
            measure,
            viewport,
            ...(canvasBackground && { canvasBackground }),
            previewDataUrl,
          });
      if (newBackground === canvasBackground) newBackground = null;
      retries.cancel();
      retries.forget();
      applySaved(answer);
      if (!isPageDirty) {
        set({ saveState: 'saved', error: null });
        if (isReloadDue) void reload();
      }
      return true;
    } catch (error) {
      isPageDirty = true;
      if (sendsPreview) isPreviewOld = true;
      showFailure(error);
      retries.later();
      return false;
    }
  }

  /**
   * Saves only the preview, without changing the page or its date: a user who only looks at slides has not edited them.
   */
  async function savePreview(
    { activePageId: pageId, pageRevision }: PublicDrawingDocument,
    previewDataUrl: string | null,
  ): Promise<void> {
    isPreviewOld = false;
    if (!previewDataUrl) return;
    try {
      const preview = {
        operation: 'save-preview',
        pageId,
        expectedPageRevision: pageRevision,
        previewDataUrl,
      } as const;
      applySaved(await ask('drawing-document:save', { ...place, ...preview }));
    } catch (error) {
      console.warn('[slides] the preview could not be saved:', error);
      set({ hasPreviewFailed: true });
    }
  }

  /** Takes over the saved document. Without `others`, the canvas isn't filled again, because it has the latest content. */
  function applySaved(
    { document, previewError }: Pick<DrawingDocumentSaved, 'document' | 'previewError'>,
    others: Partial<SlideState> = {},
  ): void {
    set({ document: withNewBackground(document), hasPreviewFailed: previewError !== null, ...others });
  }

  /**
   * Takes over the answer to a change that did not contain the page on the canvas. If that page has been replaced
   * meanwhile, it is loaded instead: with only its new revision, the next save would overwrite the new content.
   */
  function applyOther({ document }: { document: PublicDrawingDocument }): void {
    const shown = current();
    const isReplaced = get().isMasterOpen
      ? document.masterPage.revision !== shown.masterPage.revision
      : document.pageRevision !== shown.pageRevision;
    if (isReplaced) void reload();
    else set({ document: withNewBackground(document) });
  }

  /** While the user drags in the color picker, the answer to a save contains an earlier color. */
  function withNewBackground(document: PublicDrawingDocument): PublicDrawingDocument {
    return newBackground ? { ...document, page: { ...document.page, canvasBackground: newBackground } } : document;
  }

  /** Pass `isLeaving: false` if the same page stays open, so that the user can continue an unfinished text or drawing. */
  async function flush({ withPreview = false, isLeaving = true } = {}): Promise<boolean> {
    source?.settle({ isLeaving });
    await source?.waitForInserts();
    source?.settle({ isLeaving });
    saveSoon.cancel();
    const isSaved = await runQueued(() => savePage({ withPreview }));
    return isLeaving ? !isPageDirty : isSaved;
  }

  /**
   * For users who stay on the page. Does not wait for images that are being inserted, leaves the text open in which the
   * user types, and leaves a conflict for the user to decide.
   */
  async function saveDrawn(options?: { withPreview: boolean }): Promise<boolean> {
    saveSoon.cancel();
    await runQueued(() => savePage(options));
    return !isPageDirty;
  }

  /** For users who leave. Returns whether everything is saved. */
  async function saveBeforeLeaving(): Promise<boolean> {
    return (await flush({ withPreview: true })) || withoutInput(keepOnNewPage);
  }

  /**
   * If the user leaves without choosing one of two versions of a page or of the master page, the canvas becomes an
   * additional page. If the page is too large to be saved, only the objects that are not saved yet are moved to one.
   * Returns whether that succeeded.
   */
  async function keepOnNewPage(): Promise<boolean> {
    const { document, isMasterOpen, saveState, error } = get();
    const isTooLarge = saveState === 'failed' && TOO_LARGE.test(error ?? '');
    if (!(saveState === 'conflict' || isTooLarge) || !document || !source || !isOnCanvas()) return false;
    const { overlayJson: drawn, measure } = source.content();
    const overlayJson = isTooLarge ? withoutSavedObjects(drawn, source.savedOverlay()) : drawn;
    const { title, canvasBackground } = document.page;
    const content = isMasterOpen
      ? { title: i18n.t('markup:pages.master'), overlayJson: masterAsPage(document, overlayJson) }
      : { title, overlayJson, canvasBackground };
    const page = { operation: 'create-page', measure, ...content } as const;
    try {
      await runQueued(() =>
        saveWithRevisionRetry(({ revision, activePageId }) => ({ ...page, activePageId, expectedRevision: revision })),
      );
      // The window may stay open. Its canvas must then show the other version, or the question would appear again.
      await runQueued(loadAgain).catch(showFailure);
      return true;
    } catch (error) {
      showFailure(error);
      return false;
    }
  }

  /** The server may just have delivered a newer version. In that case, the change is sent again with its revision. */
  async function saveWithRevisionRetry(
    change: (document: PublicDrawingDocument) => DrawingChange,
  ): Promise<DrawingDocumentSaved> {
    const send = (document: PublicDrawingDocument) => ask('drawing-document:save', { ...place, ...change(document) });
    try {
      return await send(current());
    } catch (error) {
      if (codeOf(error) !== REVISION_CONFLICT) throw error;
      const loaded = await ask('drawing-document:load', { ...place, pageId: current().activePageId }).catch(() => null);
      if (!loaded) throw error;
      return send(loaded.document);
    }
  }

  /** Changes properties of the document, such as its title and the style of page titles and numbers. */
  async function updateDocument(fields: HeadFields): Promise<void> {
    await runQueued(async () => {
      applyOther(
        await saveWithRevisionRetry(({ revision, activePageId }) => ({
          operation: 'update-document',
          ...fields,
          pageId: activePageId,
          expectedRevision: revision,
        })),
      );
    });
    // The canvas still shows the old title.
    if (fields.title && isShownOnEveryPage(current(), 'document-title')) await reload();
  }

  /** For tasks after which the canvas is filled again: whatever the user draws in the meantime would be lost. */
  async function withoutInput<Result>(task: () => Promise<Result>): Promise<Result> {
    runningChanges += 1;
    set({ isChanging: true });
    try {
      return await task();
    } finally {
      runningChanges -= 1;
      set({ isChanging: runningChanges > 0 });
    }
  }

  /**
   * Saves unsaved changes first, because the canvas is filled again after the change. Also saves the preview: the canvas
   * may then show another page, and the thumbnail of this one would stay old.
   */
  function changeShown<Result>(change: () => Promise<Result>, { isLeaving = false } = {}): Promise<Result> {
    set({ deletedPageId: null });
    return withoutInput(async () => {
      if (!(await flush({ withPreview: true, isLeaving }))) throw new Error(get().error ?? 'drawing_document_unsaved');
      return runQueued(change);
    });
  }

  /** For all operations that add, remove or resize pages. Shows the page that is active afterwards. */
  function changePages(change: OnPages, activePageId = current().activePageId): Promise<DrawingDocumentSaved> {
    const isLeaving = !KEEPS_PAGE.includes(change.operation) || activePageId !== current().activePageId;
    return changeShown(
      async () => {
        const answer = await saveWithRevisionRetry(
          ({ revision }) => ({ ...change, activePageId, expectedRevision: revision }) as DrawingChange,
        );
        isPageDirty = false;
        // In a single update. Otherwise, a duplicated page would get the undo steps of its original.
        const deletedPageId = change.operation === 'delete-page' ? change.pageId : null;
        applySaved(answer, { canvasVersion: get().canvasVersion + 1, saveState: 'saved', deletedPageId });
        return answer;
      },
      { isLeaving },
    );
  }

  async function openPage(pageId: string): Promise<void> {
    await withoutInput(async () => {
      const isLeaving = get().isMasterOpen || pageId !== current().activePageId;
      if (!(await flush({ withPreview: true, isLeaving }))) return;
      // If the page can't be loaded, the canvas still contains the master page, which must not be saved as a page.
      await runQueued(() => load(pageId, { isMasterOpen: false })).catch(showFailure);
    });
  }

  return {
    ...place,
    store,
    open,
    reload,
    changed,
    flush,
    saveDrawn,
    saveBeforeLeaving,
    /** Call it if the page looks different without a change by the user, for example because an image has arrived. */
    renewPreview,
    updateDocument,
    withoutInput,
    changePages,
    followServer,
    /** Connects the canvas, from which the session reads the content of the open page. */
    connect(next: PageSource | null): void {
      source = next;
    },
    claimAgain,
    /** Call it when the user gets the right to edit while the slides are open. */
    async allowEditing(): Promise<void> {
      if (mayEdit) return;
      mayEdit = true;
      await claimAgain();
    },
    openPage,
    /** Restores and opens a deleted page. It may be restored already, because there are several ways. */
    async restorePage(pageId: string): Promise<void> {
      const isDeleted = !current().pages.some(({ id }) => id === pageId);
      if (isDeleted) await changePages({ operation: 'restore-page', pageId });
      await openPage(pageId);
    },
    async openMaster(isOpen: boolean): Promise<void> {
      await withoutInput(async () => {
        if (get().isMasterOpen === isOpen || !(await flush({ withPreview: true }))) return;
        set({ isMasterOpen: isOpen, canvasVersion: get().canvasVersion + 1 });
      });
    },
    /**
     * Saves the background with the next save of the page, so that the canvas keeps its undo steps. Returns false if the
     * page can't be changed now.
     */
    changeBackground(background: DrawingBackground): boolean {
      if (get().access !== 'editing' || get().isMasterOpen || get().isChanging || !isOnCanvas()) return false;
      newBackground = background;
      set({ document: withNewBackground(current()) });
      changed();
      return true;
    },
    /**
     * Changes the title of a page, and which texts of the master page it shows. While this waits for its turn, the user may
     * open another page, which must not get these values.
     */
    updatePage(fields: PageFields, pageId = current().activePageId): Promise<void> {
      return changeShown(async () => {
        const shown = current();
        const isShown = pageId === shown.activePageId;
        const page = isShown ? shown : (await ask('drawing-document:load', { ...place, pageId })).document;
        const answer = await ask('drawing-document:save', {
          ...place,
          ...fields,
          operation: 'save-page',
          pageId,
          expectedPageRevision: page.pageRevision,
        });
        if (!isShown) return load(shown.activePageId);
        applySaved(answer);
        set({ canvasVersion: get().canvasVersion + 1 });
      });
    },
    updateMaster(change: (document: PublicDrawingDocument) => LooseRecord): Promise<void> {
      return changeShown(async () => {
        applySaved(
          await saveWithRevisionRetry((document) => ({
            operation: 'save-master',
            activePageId: document.activePageId,
            expectedRevision: document.revision,
            expectedMasterRevision: document.masterPage.revision,
            overlayJson: change(document),
          })),
        );
        set({ canvasVersion: get().canvasVersion + 1 });
      });
    },
    /** Ends the conflict after somebody else has changed the same page. */
    async settleConflict(keep: 'mine' | 'theirs'): Promise<void> {
      if (keep === 'theirs') return withoutInput(() => runQueued(loadAgain)).catch(showFailure);
      await runQueued(async () => {
        const { document } = await ask('drawing-document:load', { ...place, pageId: current().activePageId });
        set({ document, saveState: 'unsaved' });
        isPageDirty = true;
        await savePage();
      }).catch(showFailure);
    },
    async importPicture(buffer: Uint8Array): Promise<{ id: string; width: number; height: number }> {
      await saveDrawn();
      return runQueued(async () => {
        const { activePageId: pageId, revision: expectedRevision } = current();
        const request = { ...place, pageId, expectedRevision, buffer };
        const answer = await ask('drawing-document:import-overlay-media', request);
        if (!('media' in answer)) throw new Error('drawing_document_media_import_failed');
        applyOther(answer);
        return answer.media;
      });
    },
    async linkToServer(): Promise<void> {
      followServer((await ask('drawing-document:server-link', place)).status);
    },
    /**
     * Returns whether everything is saved. If the disk is full, the last changes only exist on the canvas, so this calls
     * `onDiskError` and waits until they can be saved. Keep the canvas until it resolves.
     */
    async close(onDiskError = () => {}): Promise<boolean> {
      previewSoon.cancel();
      const saved = saveBeforeLeaving();
      const { documentSpace: space } = place;
      noteClosingSlides(place.id, saved, space.kind === 'team' ? space.boardId : get().document?.boardId);
      let isSaved = await saved;
      if (!isSaved && hasDiskError()) onDiskError();
      while (!isSaved && hasDiskError()) {
        await pause(CLOSE_RETRY_MS);
        // Not `flush`, which would end the text that the user now types in other slides.
        isSaved = (await saveDrawn({ withPreview: true })) || (await withoutInput(keepOnNewPage));
      }
      retries.cancel();
      await ask('drawing-document:release-edit', { ...place, editToken }).catch(() => {
        // The main process releases the edit access when the window closes.
      });
      return isSaved;
    },
  };
}

/** Returns the next of the remaining pages, or the previous one after the last page. */
function nearestPageTo(
  pageId: string,
  before: PublicDrawingDocument['pages'],
  remaining: PublicDrawingDocument['pages'],
): string | undefined {
  const index = before.findIndex(({ id }) => id === pageId);
  if (index < 0) return undefined;
  const byDistance = [...before.slice(index + 1), ...before.slice(0, index).reverse()];
  return byDistance.find(({ id }) => remaining.some((page) => page.id === id))?.id;
}

function withoutSavedObjects(drawn: LooseRecord, saved: unknown): LooseRecord {
  const objectsOf = (overlay: unknown): unknown[] => {
    const { objects } = recordOf(overlay);
    return Array.isArray(objects) ? objects : [];
  };
  const savedById = new Map(objectsOf(saved).map((object) => [recordOf(object).id, object]));
  const isSaved = (object: unknown) =>
    isSameValue(parsedJson(JSON.stringify(object)), savedById.get(recordOf(object).id));
  return { ...drawn, objects: objectsOf(drawn).filter((object) => !isSaved(object)) };
}

/** The master page stores the names of its fields instead of their texts, which a normal page would show. */
function masterAsPage(document: PublicDrawingDocument, overlayJson: LooseRecord): LooseRecord {
  const { pageSetup, page } = document;
  const texts = pageTextsOf(document, page);
  return { ...overlayJson, objects: unlockedOverlay(overlayJson, createPageCoordinateFrame(pageSetup), texts) };
}
