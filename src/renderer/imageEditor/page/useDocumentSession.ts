/** Opens the document of the editor page, and closes it when the user leaves the page. */

import { useEffect, useRef, useState } from 'react';
import { pause } from '../../../shared/async/pause.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import type { SourcePicture } from '../../ai/kit/source/sourcePicture.ts';
import { savePicture } from '../../ai/run/storePicture.ts';
import type { NodePicture } from '../../board/nodes/picture/pictureOf.ts';
import { textOf } from '../../locales/index.ts';
import { openBoards } from '../../project/index.ts';
import { accountAssets, createAccountAssets } from '../../project/pictures/accountAssets.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { addToast } from '../../ui/index.ts';
import { registerDocument } from '../ai/openDocuments.ts';
import { showDocumentOnBoard } from '../document/documentOnBoard.ts';
import { listWorkingCopies } from '../document/saving/workingCopy.ts';
import { type ImageDocSession, openNewDocument, openSavedDocument, type SessionOptions } from '../document/session.ts';
import { notifyEditor } from '../editor/notices.ts';
import { type OpenRequest, openInEditor, requestOf } from './openRequests.ts';
import { type NewContent, readRequest } from './readRequest.ts';
import { findUnsavedEdits } from './unsavedEdits.ts';

export interface DocumentAddress {
  boardId: ProjectId | null;
  canvasId: BoardId | null;
  docId?: string | undefined;
  nodeId?: string | undefined;
  name?: string | undefined;
  /** The rotation of the node from which the document was opened. */
  turns?: NodePicture['turns'] | undefined;
  /** The id of an `OpenRequest`. */
  open?: string | undefined;
  /** The picture that the document was made from, if it is stored. */
  picture: SourcePicture | null;
}

export type DocumentOpening =
  | { status: 'none' }
  | { status: 'opening'; progress: { done: number; total: number } | null }
  | { status: 'failed'; code: string }
  | {
      status: 'open';
      session: ImageDocSession;
      name: string;
      left: NewContent['left'];
      picture: SourcePicture | null;
      /** The id of the `OpenRequest` from which the document was created. */
      request: string | null;
    };

/** The approximate initial zoom of large documents. */
const FIRST_ZOOM = 0.25;

const KEEP_RETRY_MS = 30_000;

/** The error code of a save whose board no longer exists. */
export const PROJECT_GONE = 'image_editor_project_gone';

/** The error code of a save whose board was deleted by somebody else, while its project still exists. */
export const BOARD_DELETED = 'image_editor_board_deleted';

interface Shown {
  nodeId: string | null;
  besideNodeId: string | null;
  label: string;
}

interface OpenedSession {
  session: ImageDocSession;
  name: string;
  left: NewContent['left'];
  /** The stored picture that the document was made from. Nothing is lost until the user edits it. */
  picture: SourcePicture | null;
}

/**
 * The open sessions, by document id. A session stays open for a short time after its page was unmounted: its edits are
 * still being saved, the address of a new document changes once it is open, and React may unmount the page and mount it
 * again at once.
 */
const held = new Map<string, HeldSession>();

interface HeldSession {
  opened: OpenedSession;
  holders: number;
  /** True if the user was asked about unsaved changes and chose to save later. */
  isSavedLater: boolean;
  unregister: () => void;
}

function hold(opened: OpenedSession): () => void {
  const { docId, editor, state, keepUnedited, settle, close } = opened.session;
  const entry: HeldSession = held.get(docId) ?? {
    opened,
    holders: 0,
    isSavedLater: false,
    unregister: registerDocument(docId, { document: editor, keep: settle, keepUnedited }),
  };
  held.set(docId, entry);
  entry.holders += 1;
  entry.isSavedLater = false;
  return () => {
    entry.holders -= 1;
    setTimeout(async () => {
      const isSaving = state.getState().status === 'saving';
      // Until the latest edits are saved, opening the document again would show an older version. If the disk is full,
      // they only exist in this session, so it must stay open.
      while (entry.holders === 0 && !(await settle())) await pause(KEEP_RETRY_MS);
      if (entry.holders > 0 || held.get(docId) !== entry) return;
      const name = opened.name || textOf('imageEditor:untitled');
      const { status, errorCode } = state.getState();
      const isEdited = editor.state.getState().revision > 0;
      const isBoardOutdated = status === 'conflict' || (status === 'unsaved' && isEdited);
      // The save that the user started before leaving has ended by now, because `settle` waits for it.
      if (isSaving && errorCode) {
        const message = textOf('imageEditor:save.failedAfterLeaving', { name });
        addToast({ type: 'error', message, duration: 0 });
      } else if (!entry.isSavedLater && isBoardOutdated) {
        // Only the link back to the board asks about unsaved changes. After a click on a tab, they would seem to be lost,
        // because the board still shows the last save.
        addToast({ message: textOf('imageEditor:save.leftUnsaved', { name }) });
      }
      held.delete(docId);
      entry.unregister();
      void close();
    });
  };
}

/** Call it when the user chooses to save later. Otherwise, a notice would repeat what the dialog has just said. */
export function noteSavedLater(docId: string): void {
  const entry = held.get(docId);
  if (entry) entry.isSavedLater = true;
}

/** `board` is the board that shows the saves. It may still be loading. */
export function useDocumentSession(address: DocumentAddress, board: BoardSession | null) {
  const { boardId, canvasId, docId, nodeId, name = '', turns, open, picture } = address;
  const [opening, setOpening] = useState<DocumentOpening>(() =>
    docId || requestOf(open) ? { status: 'opening', progress: null } : { status: 'none' },
  );
  const [attempt, setAttempt] = useState(0);
  const latestBoard = useRef(board);
  latestBoard.current = board;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another node must not reopen the same document
  useEffect(() => {
    const request = requestOf(open);
    let isCurrent = true;
    let release = () => {};
    const show = (opened: OpenedSession) => {
      release = hold(opened);
      setOpening({ status: 'open', ...opened, request: request ? (open ?? null) : null });
    };
    const begin = async () => {
      setOpening({ status: 'opening', progress: null });
      const shown: Shown = { nodeId: nodeId ?? null, besideNodeId: nodeId ?? picture?.nodeId ?? null, label: name };
      const onProgress = (done: number, total: number) => {
        if (isCurrent)
          setOpening((now) => (now.status === 'opening' ? { status: 'opening', progress: { done, total } } : now));
      };
      const options = optionsFor(shown, { boardId, canvasId }, () => latestBoard.current, onProgress);
      const openOriginal = (original: SourcePicture) =>
        openInEditor(
          { kind: 'picture', picture: original, ignoresEdits: true },
          { boardId, canvasId: latestBoard.current?.canvasId ?? canvasId },
        );
      const opened = await openAny({ request, docId, turns, picture, shown, options, onProgress, openOriginal });
      await opened?.session.editor.reduced.prepare(FIRST_ZOOM);
      if (!isCurrent) {
        // The session may be the one that another page has open.
        const isHeld = opened && held.get(opened.session.docId)?.opened.session === opened.session;
        if (!isHeld) void opened?.session.close();
      } else if (opened) show(opened);
      else setOpening({ status: 'failed', code: 'image_doc_missing' });
    };
    const known = docId ? held.get(docId) : undefined;
    if (known) show(known.opened);
    else if (!request && !docId) setOpening({ status: 'none' });
    else {
      begin().catch((error) => {
        console.warn('[image editor] a document could not be opened:', messageOf(error));
        if (isCurrent) setOpening({ status: 'failed', code: codeOf(error) ?? 'image_editor_open_failed' });
      });
    }
    return () => {
      isCurrent = false;
      release();
    };
  }, [open, docId, boardId, attempt]);

  return { opening, retry: () => setAttempt((count) => count + 1) };
}

/**
 * Saves the working copy of a document as a new document of another project, because its own project was deleted or can't
 * be opened any more. Doesn't show the editor.
 */
export async function saveInOtherProject(docId: string, name: string, boardId: ProjectId): Promise<void> {
  // The editor may have been closed a moment ago, and still be writing the working copy.
  await held.get(docId)?.opened.session.settle();
  const options = optionsFor(
    { nodeId: null, besideNodeId: null, label: name },
    { boardId, canvasId: null },
    () => null,
  );
  const session = await openSavedDocument(docId, options(name));
  if (!session) throw codedError('image_doc_missing');
  try {
    const isSaved = (await session.saveAsCopy()) !== null;
    if (!isSaved) throw codedError(session.state.getState().errorCode ?? 'image_editor_save_failed');
  } finally {
    await session.close();
  }
}

interface Opening {
  request: OpenRequest | null;
  docId: string | undefined;
  turns: NodePicture['turns'] | undefined;
  picture: SourcePicture | null;
  shown: Shown;
  options: (fileName: string) => SessionOptions;
  onProgress: (done: number, total: number) => void;
  openOriginal: (picture: SourcePicture) => void;
}

async function openAny(opening: Opening): Promise<OpenedSession | null> {
  const { request, docId = '', turns, picture, shown, options } = opening;
  if (request) return (await openUnsavedEdits(request, opening)) ?? openRequested(request, opening);
  const session = await openSavedDocument(docId, { ...options(shown.label), turns });
  if (session) return { session, name: shown.label, left: null, picture: null };
  // The picture was not edited before the window was reloaded.
  return picture && openRequested({ kind: 'picture', picture }, opening);
}

/**
 * Opens the unsaved changes that were made to the same picture before. Otherwise they would seem to be lost. Returns null
 * if there are none.
 */
async function openUnsavedEdits(
  request: OpenRequest,
  { shown, options, openOriginal }: Opening,
): Promise<OpenedSession | null> {
  if (request.kind !== 'picture' || request.ignoresEdits) return null;
  const { nodeId, boardId, name } = request.picture;
  if (!nodeId || !boardId) return null;
  try {
    // A document that was closed a moment ago may still be writing its working copy.
    await Promise.all([...held.values()].map(({ opened }) => opened.session.keep()));
    const copies = await listWorkingCopies(boardId);
    const nodes = openBoards.get(boardId)?.board.store.getState().content.nodes ?? [];
    const latest = findUnsavedEdits(copies, nodeId, nodes);
    if (!latest) return null;
    Object.assign(shown, { besideNodeId: nodeId, label: latest.fileName || name });
    const session =
      held.get(latest.docId)?.opened.session ?? (await openSavedDocument(latest.docId, options(shown.label)));
    if (!session) return null;
    notifyEditor('imageEditor:notices.editsReopened', {
      actions: [{ label: textOf('imageEditor:notices.openOriginal'), onClick: () => openOriginal(request.picture) }],
    });
    return { session, name: shown.label, left: null, picture: null };
  } catch (error) {
    // The original can still be edited, and the start screen of the editor lists the unsaved changes.
    console.warn('[image editor] unsaved changes could not be opened:', messageOf(error));
    return null;
  }
}

async function openRequested(
  request: OpenRequest,
  { docId, shown, options, onProgress }: Opening,
): Promise<OpenedSession> {
  const { doc, canvases, name, left, besideNodeId } = await readRequest(request, onProgress);
  Object.assign(shown, { besideNodeId, label: name });
  const picture = request.kind === 'picture' ? request.picture : null;
  const session = openNewDocument({ ...doc, docId: docId ?? doc.docId }, canvases, {
    ...options(name),
    isStoredPicture: picture !== null,
  });
  return { session, name, left, picture };
}

function optionsFor(
  shown: Shown,
  { boardId, canvasId }: Pick<DocumentAddress, 'boardId' | 'canvasId'>,
  board: () => BoardSession | null,
  onProgress?: (done: number, total: number) => void,
) {
  // While the board is loading, or offline, only the address tells which board of the project shows the document.
  const shownOn = () => board()?.canvasId ?? canvasId;
  return (fileName: string): SessionOptions => ({
    // For a picture, this is how its unsaved changes are found again.
    boardId,
    canvasId: shownOn,
    nodeId: shown.nodeId ?? shown.besideNodeId,
    fileName,
    readPicture: readerOf(boardId),
    upload: (picture) => savePicture(picture, { boardId, feature: 'imageEditor' }),
    async showOnBoard(save, { isCopy }) {
      const session = await openNow(boardId, shownOn());
      if (!session) return false;
      await session.loadLatest();
      const place = isCopy ? { nodeId: null, besideNodeId: shown.nodeId } : shown;
      const isDeleted = () => session.saving.getState().status === 'deleted-elsewhere';
      const placing = showDocumentOnBoard(session.board, save, { ...place, label: shown.label });
      // The server never confirms a deleted board. Its page offers to save it as a new project, with this document.
      const placed = isDeleted() ? null : await placing;
      if (!placed && isDeleted()) throw codedError(BOARD_DELETED);
      if (placed && !isCopy) shown.nodeId = placed;
      return placed !== null;
    },
    ...(onProgress && { onProgress }),
    onIncomplete: () => notifyEditor('imageEditor:notices.partsMissing', { type: 'warning', duration: 0 }),
  });
}

/**
 * Returns the session in which the board is open now. The page's own one may be closed, because the user can leave while
 * the document is being saved, or may be missing, if the page opened before the team boards were loaded.
 */
async function openNow(boardId: ProjectId | null, canvasId: BoardId | null): Promise<BoardSession | null> {
  if (!boardId) throw codedError(PROJECT_GONE);
  const answer = await openBoards.open(boardId, openBoards.get(boardId) ? null : canvasId);
  if (!answer.ok) throw codedError(answer.reason === 'gone' ? PROJECT_GONE : 'image_editor_board_unavailable');
  const { session } = answer;
  if (canvasId && session.canvasId !== canvasId) throw codedError('image_editor_board_unavailable');
  return session;
}

/** Also reads pictures of other users, who share documents through a board of this account. */
function readerOf(boardId: ProjectId | null): SessionOptions['readPicture'] {
  const shared = boardId ? createAccountAssets({ sharedBoardId: boardId }) : null;
  return (assetId) =>
    accountAssets.readFile(assetId).catch((error: unknown) => {
      if (!shared) throw error;
      return shared.readFile(assetId);
    });
}
