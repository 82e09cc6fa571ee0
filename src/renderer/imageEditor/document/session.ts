/**
 * A document that is open in the editor. Every change is soon safe on this computer; saving it brings it to the server and to the
 * board.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { DevTimingRecord } from '../../../shared/channels/devTiming.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ImageEditorDraft } from '../../../shared/imageEditor/draft.ts';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { invokeMain } from '../../bridge/index.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { composeDocument } from './compositing/composeDocument.ts';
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

export interface SessionOptions extends WorkingCopyPlace {
  /** Reads a stored picture as it is. */
  readPicture: (assetId: string) => Promise<Blob>;
  upload: UploadPicture;
  /** Resolves with true when the board with the save can no longer be lost. */
  showOnBoard: (save: DocumentSave, options: { isCopy: boolean }) => Promise<boolean>;
  onProgress?: (done: number, total: number) => void;
}

export interface SessionState {
  /** "conflict": another computer has saved the document since it was opened here. */
  status: 'saved' | 'unsaved' | 'saving' | 'conflict';
  /** Of the save that is running. */
  progress: { done: number; total: number } | null;
  /** Why the last save failed. */
  errorCode: string | null;
  /** False while the latest changes are in this window only. */
  isKept: boolean;
}

export interface ImageDocSession {
  docId: string;
  /** May come from the working copy. */
  fileName: string;
  editor: EditorDocument;
  state: StoreApi<SessionState>;
  /** Resolves with true when all changes up to now are safe on this computer. */
  keep(): Promise<boolean>;
  /** False if it failed; `state` says why. */
  save(): Promise<boolean>;
  /**
   * After a conflict. Saves this version as a document of its own, beside the other one. Returns its id, to open it, or null if
   * it failed.
   */
  saveAsCopy(): Promise<string | null>;
  /**
   * After a conflict. Moves this version to a working copy of its own, which the start screen of the editor offers. Open the
   * document again afterwards to see the other one. False if it failed.
   */
  setAside(): Promise<boolean>;
  /** Keeps the working copy, if there is something unsaved. */
  close(): Promise<void>;
}

const KEEP_TIMES = { delayMs: 1_500, longestMs: 10_000 };
const PREVIEW_SIDE = 2048;
const MAX_ATTEMPTS = 20;
const SMALL_PREVIEW_SIDE = 320;

/** For a new document, also one that was imported. */
export function openNewDocument(doc: ImageDocument, canvases: Iterable<SurfaceTriple>, options: SessionOptions) {
  void tidyUp();
  return startSession({ doc, canvases, baseSaveId: null, isChanged: true }, options);
}

/** The working copy of this computer, if there is one, otherwise the document of the server. Null if there is neither. */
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
  // The installed program has no such log.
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
  return startSession({ doc: saved.doc, ...pixels, baseSaveId: saved.saveId, isChanged: false }, options);
}

async function openDraft(draft: ImageEditorDraft, options: SessionOptions): Promise<ImageDocSession> {
  const { readPicture, onProgress } = options;
  const { draftSeq, base } = draft;
  const { doc, packs, tiles } = await openWorkingCopy(draft);
  const pixels = await readSurfaces(doc, {
    async readTile(assetId) {
      const tile = tiles.get(assetId);
      return tile ? new Blob([new Uint8Array(tile)]) : readPicture(assetId);
    },
    ...(onProgress && { onProgress }),
  });
  const baseSaveId = typeof base?.saveId === 'string' ? base.saveId : null;
  const attempts = listOf(base?.attempts).map(textOf);
  const place = {
    boardId: options.boardId ?? draft.boardId,
    nodeId: options.nodeId ?? draft.nodeId,
    fileName: options.fileName || draft.fileName,
  };
  return startSession(
    { doc, ...pixels, unsaved: tiles, baseSaveId, attempts, isChanged: true, earlier: { draftSeq, packs } },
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
  earlier?: { draftSeq: number; packs: readonly TilePack[] };
}

function startSession(opened: Opened, options: SessionOptions): ImageDocSession {
  const { doc, canvases, saved, unsaved, baseSaveId, isChanged, earlier } = opened;
  const { boardId, nodeId, fileName, upload, showOnBoard } = options;
  const { docId } = doc;
  const editor = createEditorDocument(doc, canvases);
  const tiles = createSurfaceTiles(editor, saved, unsaved);
  const copy = createWorkingCopyWriter(docId, tiles, { boardId, nodeId, fileName }, earlier);
  const queue = createKeyedQueue();
  const state = createStore<SessionState>(() => ({
    status: isChanged ? 'unsaved' : 'saved',
    progress: null,
    errorCode: null,
    isKept: !isChanged || earlier !== undefined,
  }));
  let base = baseSaveId;
  let attempts = opened.attempts ?? [];
  /** Revisions of the editor. */
  let savedRevision = isChanged ? -1 : 0;
  let keptRevision = state.getState().isKept ? 0 : -1;
  const revisionNow = () => editor.state.getState().revision;
  const autosave = createDebouncedRun(() => void keep(), KEEP_TIMES);

  const stopWatching = editor.state.subscribe((now, before) => {
    if (now.revision === before.revision) return;
    state.setState(({ status }) => ({ status: status === 'saved' ? 'unsaved' : status, isKept: false }));
    autosave.schedule();
  });
  if (!state.getState().isKept) autosave.schedule();

  const drawSmallPreview = () => pictureOf(editor, SMALL_PREVIEW_SIDE, 'image/png');
  const writeCopy = ({ doc }: DocumentTiles) => copy.write(doc, { saveId: base, attempts }, drawSmallPreview);

  function keep(): Promise<boolean> {
    return queue.run('document', async () => {
      autosave.cancel();
      const revision = revisionNow();
      if (revision === keptRevision || revision === savedRevision) return true;
      try {
        await writeCopy(await tiles.collect());
        keptRevision = revision;
        state.setState({ isKept: revisionNow() === revision });
        return true;
      } catch (error) {
        console.warn('[image editor] a working copy could not be written:', messageOf(error));
        return false;
      }
    });
  }

  /** Another save that this computer has sent is no conflict, even if its answer was lost. */
  async function sendOver(parts: Omit<Parameters<typeof saveDocument>[0], 'baseSaveId'>): Promise<DocumentSave> {
    try {
      return await saveDocument({ ...parts, baseSaveId: base });
    } catch (error) {
      const current = textOf(recordOf(recordOf(error).details).saveId);
      if (codeOf(error) !== 'image_doc_save_conflict' || !attempts.includes(current)) throw error;
      return saveDocument({ ...parts, baseSaveId: current });
    }
  }

  function send(asCopy: boolean): Promise<DocumentSave | null> {
    return queue.run('document', async () => {
      autosave.cancel();
      const { status } = state.getState();
      state.setState({ status: 'saving', errorCode: null, progress: { done: 0, total: 0 } });
      try {
        const collected = await tiles.collect();
        const revision = revisionNow();
        const saveId = crypto.randomUUID();
        const shared = {
          ...{ boardId, saveId, tiles, upload },
          preview: await pictureOf(editor, PREVIEW_SIDE, 'image/webp'),
          onProgress: (done: number, total: number) => state.setState({ progress: { done, total } }),
        };
        let save: DocumentSave;
        if (asCopy) {
          const own = { ...collected, doc: { ...collected.doc, docId: crypto.randomUUID() } };
          save = await saveDocument({ ...shared, collected: own, baseSaveId: null });
        } else {
          attempts = [...attempts, saveId].slice(-MAX_ATTEMPTS);
          // After a crash, the working copy must know this save, and have its pixels.
          await writeCopy(collected);
          save = await sendOver({ ...shared, collected });
          [base, attempts, keptRevision] = [save.saveId, [], -1];
        }
        // The working copy stays until the board shows the save: without its node, nobody would find the document.
        if (!(await showOnBoard(save, { isCopy: asCopy }))) throw codedError('image_editor_board_save_failed');
        const isLatest = revisionNow() === revision;
        savedRevision = revision;
        if (isLatest) await copy.discard();
        state.setState({ status: isLatest ? 'saved' : 'unsaved', progress: null, isKept: isLatest });
        if (!isLatest) autosave.schedule();
        return save;
      } catch (error) {
        const errorCode = codeOf(error) ?? 'image_editor_save_failed';
        console.warn('[image editor] a document could not be saved:', errorCode, messageOf(error));
        const isConflict = errorCode === 'image_doc_save_conflict' || (asCopy && status === 'conflict');
        state.setState({ status: isConflict ? 'conflict' : 'unsaved', errorCode, progress: null });
        autosave.schedule();
        return null;
      }
    });
  }

  async function keepOrRefuse(): Promise<void> {
    if (!(await keep())) throw codedError('image_editor_draft_failed');
  }
  // The window stays open until the latest changes are safe.
  const releaseWindow = windowClose.holdWork({ freeze() {}, thaw() {}, drain: keepOrRefuse });

  return {
    docId,
    fileName,
    editor,
    state,
    keep,
    save: async () => (await send(false)) !== null,
    saveAsCopy: async () => (await send(true))?.docId ?? null,
    setAside() {
      return queue.run('document', async () => {
        autosave.cancel();
        try {
          const { doc } = await tiles.collect();
          const revision = revisionNow();
          const own = { ...doc, docId: crypto.randomUUID() };
          const aside = createWorkingCopyWriter(own.docId, tiles, { boardId, nodeId: null, fileName });
          await aside.write(own, { saveId: null, attempts: [] }, drawSmallPreview);
          await copy.discard();
          savedRevision = revision;
          return true;
        } catch (error) {
          console.warn('[image editor] a version could not be set aside:', messageOf(error));
          return false;
        }
      });
    },
    async close() {
      await keep();
      autosave.cancel();
      stopWatching();
      releaseWindow();
      tiles.close();
    },
  };
}

async function pictureOf({ state, surfaces, reduced }: EditorDocument, longSide: number, type: string): Promise<Blob> {
  const { width, height } = state.getState().doc;
  const scale = Math.min(1, longSide / Math.max(width, height));
  await reduced.prepare(scale);
  return composeDocument(state.getState().doc, surfaces, { scale, reduced }).convertToBlob({ type, quality: 0.9 });
}
