/**
 * An open document in the editor. Every change is saved on this computer within seconds. `save` uploads the document
 * and updates the board.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { DevTimingRecord } from '../../../shared/channels/devTiming.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId } from '../../../shared/ids.ts';
import type { ImageEditorDraft } from '../../../shared/imageEditor/draft.ts';
import { IMAGE_DOC_MAX_SIDE, type ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import type { NodePicture } from '../../board/nodes/picture/pictureOf.ts';
import { invokeMain } from '../../bridge/index.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { isPictureGone } from '../../project/pictures/accountAssets.ts';
import { composeDocument } from './compositing/composeDocument.ts';
import { copyBeforeSaving } from './copiedDocuments.ts';
import { createEditorDocument, type EditorDocument, type SurfaceTriple } from './editorDocument.ts';
import { tidyUp } from './saving/maintenance.ts';
import { readSurfaces } from './saving/readSurfaces.ts';
import { type DocumentSave, loadImageDoc, saveDocument, type UploadPicture } from './saving/saveDocument.ts';
import { createSurfaceTiles, type DocumentTiles, type SavedSurfaces } from './saving/surfaceTiles.ts';
import type { TilePack } from './saving/tilePacks.ts';
import {
  createWorkingCopyWriter,
  openWorkingCopy,
  readWorkingCopy,
  type WorkingCopyPlace,
} from './saving/workingCopy.ts';
import { turnDocument } from './turnDocument.ts';

export interface SessionOptions extends WorkingCopyPlace {
  /** Returns the board that shows the document, or null if it is unknown. */
  canvasId?: () => BoardId | null;
  /** Reads the original file of a stored picture. */
  readPicture: (assetId: string) => Promise<Blob>;
  upload: UploadPicture;
  /** Resolves with true when the board is safely stored with this save. */
  showOnBoard: (save: DocumentSave, options: { isCopy: boolean }) => Promise<boolean>;
  /** The rotation of the node that shows the document. If undefined, the document is opened as it was saved. */
  turns?: NodePicture['turns'] | undefined;
  onProgress?: (done: number, total: number) => void;
  /** Called if parts of the document were left out, because they can't be read any more. */
  onIncomplete?: () => void;
}

export interface SessionState {
  /** "conflict" means that another computer has saved the document since it was opened here. */
  status: 'saved' | 'unsaved' | 'saving' | 'conflict';
  /** True if the conflict has no other version to open: this account can't open the document's project any more. */
  isAccessLost: boolean;
  /** The progress of the running save. */
  progress: { done: number; total: number } | null;
  /** The error code of the last save, if it failed. */
  errorCode: string | null;
  /** False while the latest changes only exist in the memory of this window. */
  isKept: boolean;
  /** True if the document was opened with earlier changes that its saved version doesn't contain, until it is saved. */
  hasEarlierEdits: boolean;
}

export interface ImageDocSession {
  docId: string;
  /** May come from the working copy. */
  fileName: string;
  editor: EditorDocument;
  state: StoreApi<SessionState>;
  /** Resolves with true when all changes so far are saved on this computer. */
  keep(): Promise<boolean>;
  /** Does the same as `keep`, but also waits for a running save. */
  settle(): Promise<boolean>;
  /** Also writes a working copy of an unedited picture, for results of AI runs that arrive after it was closed. */
  keepUnedited(): Promise<boolean>;
  /** Returns false if the save failed; `state` contains the reason. */
  save(): Promise<boolean>;
  /** Returns true if the user has made changes that the running save doesn't contain. */
  isEditedWhileSaving(): boolean;
  /**
   * Resolves a conflict by saving this version as a new document beside the other one. Returns its id, or null if that
   * failed.
   */
  saveAsCopy(): Promise<string | null>;
  /**
   * Moves this version to a separate working copy, which the start screen of the editor offers. Open the document again
   * afterwards to see the saved version. Returns false if that failed.
   */
  setAside(): Promise<boolean>;
  /**
   * Checks whether another computer has saved the document. A newer version replaces the one in this window; if there are
   * unsaved changes, the status becomes "conflict". While `isBusy` returns true, nothing is replaced.
   */
  loadNewerVersion(isBusy: () => boolean): Promise<void>;
  /** Closes the document. If it has unsaved changes, the working copy is kept. */
  close(): Promise<void>;
}

const KEEP_TIMES = { delayMs: 1_500, maxWaitMs: 10_000 };
const RETRY_DELAYS_MS = [10_000, 60_000];
/** The longer side of the picture on the board if the whole one is too large. */
const REDUCED_SIDE = 4096;
const MAX_ATTEMPTS = 20;
const SMALL_PREVIEW_SIDE = 320;

interface NewDocumentOptions extends SessionOptions {
  /** True if the document only contains a stored picture. It needs no working copy until it is edited. */
  isStoredPicture: boolean;
}

/** Opens a document that was never saved, for example an imported one. */
export function openNewDocument(
  doc: ImageDocument,
  canvases: Iterable<SurfaceTriple>,
  { isStoredPicture, ...options }: NewDocumentOptions,
) {
  void tidyUp();
  return startSession({ doc, canvases, baseSaveId: null, isChanged: true, isKept: isStoredPicture }, options);
}

/**
 * Opens the working copy on this computer if there is one, otherwise the document on the server. Returns null if
 * neither exists.
 */
export async function openSavedDocument(docId: string, options: SessionOptions): Promise<ImageDocSession | null> {
  const startedAt = performance.now();
  noteTiming({ event: 'start' });
  let opened: ImageDocSession | null = null;
  try {
    opened = await openLatest(docId, options);
    return opened;
  } finally {
    noteTiming({ event: 'end', ms: performance.now() - startedAt, ok: opened !== null });
  }
}

function noteTiming(record: DevTimingRecord): void {
  // This log only exists in development, so the call fails in the installed program.
  invokeMain('dev-timing:append', { kind: 'image-document', ...record }).catch(() => {});
}

async function openLatest(docId: string, options: SessionOptions): Promise<ImageDocSession | null> {
  const { boardId, readPicture, onProgress } = options;
  void tidyUp();
  const draft = await readWorkingCopy(docId);
  if (draft) return openDraft(draft, options);
  const saved = await loadImageDoc(boardId, docId);
  if (!saved) return null;
  const pixels = await readSurfaces(saved.doc, { readTile: readPicture, ...(onProgress && { onProgress }) });
  return startSession({ doc: saved.doc, ...pixels, baseSaveId: saved.saveId, isChanged: false, isKept: true }, options);
}

/**
 * If the document's project can't be opened any more, neither can the tiles that others have saved there. The rest is
 * opened without them. Otherwise, the user's own changes would be lost, too.
 */
async function openDraft(draft: ImageEditorDraft, options: SessionOptions): Promise<ImageDocSession> {
  const { readPicture, onProgress, onIncomplete } = options;
  const isElsewhere = draft.boardId !== null && draft.boardId !== options.boardId;
  let isIncomplete = false;
  const { draftSeq, base } = draft;
  const { doc, packs, tiles } = await openWorkingCopy(draft);
  const pixels = await readSurfaces(doc, {
    async readTile(assetId) {
      const tile = tiles.get(assetId);
      if (tile) return new Blob([new Uint8Array(tile)]);
      try {
        return await readPicture(assetId);
      } catch (error) {
        if (!isElsewhere || !isPictureGone(error)) throw error;
        isIncomplete = true;
        return null;
      }
    },
    ...(onProgress && { onProgress }),
  });
  if (isIncomplete) onIncomplete?.();
  const baseSaveId = typeof base?.saveId === 'string' ? base.saveId : null;
  const attempts = listOf(base?.attempts).map(textOf);
  const place = {
    boardId: options.boardId ?? draft.boardId,
    nodeId: options.nodeId ?? draft.nodeId,
    fileName: options.fileName || draft.fileName,
  };
  return startSession(
    {
      doc,
      ...pixels,
      unsaved: tiles,
      baseSaveId,
      attempts,
      isChanged: true,
      isKept: true,
      earlier: { draftSeq, packs },
    },
    { ...options, ...place },
  );
}

interface Opened {
  doc: ImageDocument;
  canvases: Iterable<SurfaceTriple>;
  saved?: SavedSurfaces;
  unsaved?: Map<string, Uint8Array>;
  baseSaveId: string | null;
  attempts?: readonly string[];
  isChanged: boolean;
  /** True if nothing would be lost without a new working copy. */
  isKept: boolean;
  earlier?: { draftSeq: number; packs: readonly TilePack[] };
}

function startSession(opened: Opened, options: SessionOptions): ImageDocSession {
  const { unsaved, baseSaveId, isChanged, isKept, earlier } = opened;
  const turned = options.turns === undefined ? null : turnDocument(opened.doc, opened.canvases, options.turns);
  // The stored tiles don't contain the rotated pixels.
  const { doc, canvases, saved } = turned ? { ...turned, saved: undefined } : opened;
  const { boardId, nodeId, fileName, readPicture, upload, showOnBoard } = options;
  const { docId } = doc;
  const editor = createEditorDocument(doc, canvases);
  const tiles = createSurfaceTiles(editor, saved, unsaved);
  const copy = createWorkingCopyWriter(docId, tiles, { boardId, nodeId, fileName }, earlier);
  /**
   * "save" runs one save at a time. "document" protects the tiles and the working copy. A save doesn't hold it during the
   * upload, because what the user paints meanwhile must survive a crash, too.
   */
  const queue = createKeyedQueue();
  const loading = createSingleFlight<void>();
  const state = createStore<SessionState>(() => ({
    status: isChanged ? 'unsaved' : 'saved',
    isAccessLost: false,
    progress: null,
    errorCode: null,
    isKept,
    hasEarlierEdits: isChanged && baseSaveId !== null,
  }));
  let base = baseSaveId;
  let attempts = opened.attempts ?? [];
  /** A copy that may already be on the server. Saving it again with another id would create a second one. */
  let unansweredCopy: { docId: string; attempts: string[] } | null = null;
  /** The revision of the editor that was saved last. */
  let savedRevision = isChanged ? -1 : 0;
  /** The revision that the running save contains, or null while it still collects the latest changes. */
  let sentRevision: number | null = null;
  let keptRevision = isKept ? 0 : -1;
  const revisionNow = () => editor.state.getState().revision;
  const autosave = createDebouncedRun(() => void keep(), KEEP_TIMES);
  /** Otherwise, what was painted before a failure would be lost in a crash unless the user paints on. */
  const retries = createRetries(() => void keep(), RETRY_DELAYS_MS);

  const stopWatching = editor.state.subscribe((now, before) => {
    if (now.revision === before.revision) return;
    state.setState(({ status }) => ({ status: status === 'saved' ? 'unsaved' : status, isKept: false }));
    autosave.schedule();
  });
  if (!isKept) autosave.schedule();

  const drawSmallPreview = () => pictureOf(editor, SMALL_PREVIEW_SIDE, 'image/png');
  const canvasId = () => options.canvasId?.() ?? null;
  const writeCopy = ({ doc }: DocumentTiles) =>
    copy.write(doc, { saveId: base, attempts, canvasId: canvasId() }, drawSmallPreview);

  function keep(): Promise<boolean> {
    return queue.run('document', async () => {
      autosave.cancel();
      await editor.idle();
      const revision = revisionNow();
      if (revision === keptRevision || revision === savedRevision) return true;
      try {
        await writeCopy(await tiles.collect());
        noteKept(revision);
        return true;
      } catch (error) {
        console.warn('[image editor] a working copy could not be written:', messageOf(error));
        retries.later();
        return false;
      }
    });
  }

  function noteKept(revision: number): void {
    keptRevision = revision;
    retries.cancel();
    retries.forget();
    state.setState({ isKept: revisionNow() === revision });
  }

  /** A save of this computer whose answer was lost is not treated as a conflict. */
  async function sendOver(
    parts: Parameters<typeof saveDocument>[0],
    earlier: readonly string[],
  ): Promise<DocumentSave> {
    try {
      return await saveDocument(parts);
    } catch (error) {
      // The document was deleted with its project, but the user continues with the working copy.
      if (codeOf(error) === 'image_doc_not_found' && parts.baseSaveId !== null) {
        return saveDocument({ ...parts, baseSaveId: null });
      }
      const current = textOf(recordOf(recordOf(error).details).saveId);
      if (codeOf(error) !== 'image_doc_save_conflict' || !earlier.includes(current)) throw error;
      return saveDocument({ ...parts, baseSaveId: current });
    }
  }

  function send(asCopy: boolean): Promise<DocumentSave | null> {
    const { status } = state.getState();
    const showSaving = () => {
      sentRevision = null;
      state.setState({ status: 'saving', errorCode: null, progress: { done: 0, total: 0 } });
    };
    // Not only when the save begins: it may wait for another one. If the user leaves before, a failure is only reported
    // for a document that is being saved.
    showSaving();
    return queue.run('save', async () => {
      showSaving();
      try {
        const saveId = crypto.randomUUID();
        /** The tiles to upload. The user can paint over them before they are sent. */
        const unsent = new Map<string, Uint8Array>();
        const collect = async () => {
          const collected = await tiles.collect();
          for (const [assetId, bytes] of tiles.unsaved) unsent.set(assetId, bytes);
          return collected;
        };
        const { collected, revision, preview } = await queue.run('document', async () => {
          const collected = await collect();
          const revision = revisionNow();
          sentRevision = revision;
          // Before anything else is painted.
          const preview = await boardPictureOf(editor);
          if (!asCopy) {
            autosave.cancel();
            attempts = [...attempts, saveId].slice(-MAX_ATTEMPTS);
            // The working copy must contain this save and its pixels, in case the program crashes now.
            await writeCopy(collected);
            noteKept(revision);
          }
          return { collected, revision, preview };
        });
        const shared = {
          boardId,
          saveId,
          tiles: { ...tiles, unsaved: unsent, collect: () => queue.run('document', collect) },
          upload,
          preview,
          onProgress: (done: number, total: number) => state.setState({ progress: { done, total } }),
        };
        let save: DocumentSave;
        if (asCopy) {
          unansweredCopy ??= { docId: crypto.randomUUID(), attempts: [] };
          const { docId, attempts } = unansweredCopy;
          attempts.push(saveId);
          const own = { ...collected, doc: { ...collected.doc, docId } };
          save = await sendOver({ ...shared, collected: own, baseSaveId: null }, attempts);
        } else {
          await copyBeforeSaving(docId, boardId);
          save = await sendOver({ ...shared, collected, baseSaveId: base }, attempts);
        }
        await queue.run('document', async () => {
          tiles.forgetUploaded();
          if (asCopy) return;
          base = save.saveId;
          attempts = [];
          keptRevision = -1;
        });
        // The working copy is kept until the board shows the save. Without its node, the user could not find the
        // document.
        if (!(await showOnBoard(save, { isCopy: asCopy }))) throw codedError('image_editor_board_save_failed');
        if (asCopy) unansweredCopy = null;
        savedRevision = revision;
        await queue.run('document', async () => {
          if (revisionNow() === revision) await copy.discard();
        });
        const isLatest = revisionNow() === revision;
        const isKept = isLatest || revisionNow() === keptRevision;
        state.setState({ status: isLatest ? 'saved' : 'unsaved', progress: null, isKept, hasEarlierEdits: false });
        if (!isLatest) autosave.schedule();
        return save;
      } catch (error) {
        const errorCode = codeOf(error) ?? 'image_editor_save_failed';
        console.warn('[image editor] a document could not be saved:', errorCode, messageOf(error));
        const isRefused = errorCode === 'image_doc_save_conflict';
        const isConflict = isRefused || (asCopy && status === 'conflict');
        state.setState({ status: isConflict ? 'conflict' : 'unsaved', errorCode, progress: null });
        if (isRefused) state.setState({ isAccessLost: !textOf(recordOf(recordOf(error).details).saveId) });
        autosave.schedule();
        return null;
      }
    });
  }

  async function loadNewerVersion(isBusy: () => boolean): Promise<void> {
    const known = base;
    if (known === null || state.getState().status === 'conflict') return;
    const found = await loadImageDoc(boardId, docId);
    // After each wait: this window may have saved the document itself, or the user may have changed it.
    const statusNow = () => {
      const isNewer = found && found.saveId !== known && !attempts.includes(found.saveId);
      return isNewer && base === known ? state.getState().status : null;
    };
    if (!found || !statusNow()) return;
    const pixels = statusNow() === 'saved' ? await readSurfaces(found.doc, { readTile: readPicture }) : null;
    if (statusNow() === 'unsaved') state.setState({ status: 'conflict' });
    if (statusNow() !== 'saved' || !pixels || editor.isPainting() || isBusy()) return;
    editor.replace(found.doc, pixels.canvases);
    tiles.noteSaved(pixels.saved);
    autosave.cancel();
    base = found.saveId;
    savedRevision = revisionNow();
    state.setState({ status: 'saved', isKept: true });
  }

  async function settle(): Promise<boolean> {
    await keep();
    return queue.run('save', keep);
  }

  async function settleOrRefuse(): Promise<void> {
    if (!(await settle())) throw codedError('image_editor_draft_failed');
  }
  // Prevents the window from closing until the latest changes are saved on this computer.
  const releaseWindow = windowClose.holdWork({ freeze() {}, thaw() {}, drain: settleOrRefuse });

  return {
    docId,
    fileName,
    editor,
    state,
    keep,
    settle,
    keepUnedited() {
      if (revisionNow() === 0) keptRevision = -1;
      return keep();
    },
    save: async () => (await send(false)) !== null,
    isEditedWhileSaving: () =>
      state.getState().status === 'saving' && sentRevision !== null && revisionNow() !== sentRevision,
    saveAsCopy: async () => (await send(true))?.docId ?? null,
    async setAside() {
      await queue.run('save', async () => {});
      return queue.run('document', async () => {
        autosave.cancel();
        try {
          const ownId = crypto.randomUUID();
          const aside = createWorkingCopyWriter(ownId, tiles, { boardId, nodeId: null, fileName });
          let revision: number;
          do {
            revision = revisionNow();
            const { doc } = await tiles.collect();
            const noBase = { saveId: null, attempts: [], canvasId: canvasId() };
            await aside.write({ ...doc, docId: ownId }, noBase, drawSmallPreview);
            // The user may have painted meanwhile.
          } while (revisionNow() !== revision);
          await copy.discard();
          savedRevision = revision;
          return true;
        } catch (error) {
          console.warn('[image editor] a version could not be set aside:', messageOf(error));
          return false;
        }
      });
    },
    loadNewerVersion: (isBusy) => loading.run(docId, () => loadNewerVersion(isBusy)),
    async close() {
      await settle();
      autosave.cancel();
      retries.cancel();
      stopWatching();
      releaseWindow();
      tiles.close();
    },
  };
}

/**
 * Everything outside of the editor uses this picture, for example exported files, AI tools and VR tours. So it has the full
 * size of the document, unless there isn't enough memory or the storage would refuse the file.
 */
async function boardPictureOf(editor: EditorDocument): Promise<Blob> {
  const { turns = 0 } = editor.state.getState().doc;
  // The node rotates the picture again.
  const back = ((4 - turns) % 4) as NodePicture['turns'];
  const whole = await pictureOf(editor, IMAGE_DOC_MAX_SIDE, 'image/webp', back).catch(() => null);
  return whole && whole.size <= MAX_ASSET_BYTES ? whole : pictureOf(editor, REDUCED_SIDE, 'image/webp', back);
}

async function pictureOf(
  { state, surfaces, reduced }: EditorDocument,
  longSide: number,
  type: string,
  turns: NodePicture['turns'] = 0,
): Promise<Blob> {
  const { width, height } = state.getState().doc;
  const scale = Math.min(1, longSide / Math.max(width, height));
  await reduced.prepare(scale);
  const picture = composeDocument(state.getState().doc, surfaces, { scale, reduced });
  return (turns ? drawPicture(picture, turns) : picture).convertToBlob({ type, quality: 0.9 });
}
