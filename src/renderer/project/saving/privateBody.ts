/**
 * Saves an open board that is not shared. Every edit is first saved on this computer and sent a moment later, together with
 * the revision on which it is based. If the server has a newer revision, `reconcile` merges both versions or reports a
 * conflict.
 */

import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { BoardContent, CommitReceipt } from '../../../shared/board/model.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { FolderId } from '../../../shared/ids.ts';
import type { BoardRows, SaveLatch } from './boardRows.ts';
import {
  fingerprintOf,
  isSameFingerprint,
  preferEdits,
  reconcileBody,
  unsyncedEditsOf,
  withAncestor,
} from './bodyFingerprints.ts';
import type { BodyPlace, SaveOutcome } from './bodySave.ts';
import type { LocalBodies, LocalBodyInfo } from './localBodies.ts';
import { createSaveWaiters } from './saveWaiters.ts';

export type SavingState =
  | { status: 'saved' }
  | { status: 'saving' }
  /** Retries by itself. The edits are safe on this computer, except for "no-room": then only this window has them. */
  | { status: 'waiting'; reason: 'offline' | 'sharing' | 'storage-full' | 'no-room' }
  /** Somebody else saved another version. This one stays on this computer until the user has chosen. */
  | { status: 'newer-elsewhere'; isNewerFormat?: boolean; hasNoRoom?: boolean }
  | { status: 'deleted-elsewhere'; hasNoRoom?: boolean }
  /** The server rejected the content. The next edit triggers a new attempt. */
  | { status: 'refused'; code: string };

/** Saving has stopped until the user has chosen. */
export type Conflict = Extract<SavingState, { status: 'newer-elsewhere' | 'deleted-elsewhere' }>;

export function isConflict(state: SavingState): state is Conflict {
  return state.status === 'newer-elsewhere' || state.status === 'deleted-elsewhere';
}

export interface ServerBody {
  content: BoardContent;
  revision: number;
  lifecycleVersion: number | null;
  /** A newer release wrote it. Saving over it would delete what this release cannot read. */
  isNewerFormat?: boolean;
}

export type ServerRead = { kind: 'body'; body: ServerBody } | { kind: 'gone' } | { kind: 'unreachable' };

/** The content with the server version on which it is based. */
export interface OpenedBody extends Pick<LocalBodyInfo, 'revision' | 'lifecycleVersion' | 'ancestors' | 'unsaved'> {
  content: BoardContent;
  /** The server's content before the unsynced edits, if it is known. */
  base?: BoardContent | null;
  /** When the server has saved the content, if it was just read from there. */
  savedAt?: BoardRecord['updatedAt'];
}

export interface PrivateBodyOptions {
  place: Omit<BodyPlace, 'projectId'>;
  opened: OpenedBody;
  rows: BoardRows;
  localBodies: LocalBodies;
  /** The current name and folder of the row. */
  row: () => Pick<LocalBodyInfo, 'name' | 'projectId' | 'canvasName'>;
  /** False if the row is not in the project list; it may be deleted. */
  isListed: () => boolean;
  /** False if the account has changed, or the board may be shared by now. */
  mayWrite: () => boolean;
  /** The board may be shared by now, so the project list has to be read again. */
  onSharingUnknown: () => void;
  save: (body: ServerBody) => Promise<SaveOutcome>;
  read: () => Promise<ServerRead>;
  onMoved: (folderId: FolderId) => void;
  onSaved: (saved: { content: BoardContent; revision: number; updatedAt: string }) => void;
  /** Called with content from somebody else, which the board should show. */
  onForeignContent: (content: BoardContent) => void;
  /** `revision` is the one on which this window's version is based. */
  onConflict?: (status: Conflict['status'], revision: number | null) => void;
  /** The row became read-only. There are no unsynced edits. */
  onNewerFormat?: () => void;
}

const LOCAL_SAVE_TIMES = { delayMs: 300, maxWaitMs: 2_000 };
const REMOTE_SAVE_TIMES = { delayMs: 1_500, maxWaitMs: 10_000 };
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 60_000;
/** More attempts in a row mean that the responses of the server contradict each other. */
const MOST_STEPS = 5;
const ROW_GONE = { code: 'board_not_found', serverRevision: null };

export function createPrivateBody(options: PrivateBodyOptions) {
  const { place, rows, localBodies } = options;
  const { boardId } = place;
  const state: StoreApi<SavingState> = createStore(() => ({ status: options.opened.unsaved ? 'saving' : 'saved' }));
  const base = rows.trackRevision(boardId, options.opened.revision);
  let { content, lifecycleVersion, ancestors } = options.opened;
  let localContent: BoardContent | null = null;
  let savedContent: BoardContent | null = null;
  /** The last known content of the server. Edits of both sides since then can be merged. */
  let serverContent = options.opened.base ?? null;
  /** The server's content that is stored with the unsynced edits. */
  let localBase = serverContent;
  /** True if the server has the first ancestor. False after a save without a response, which may have succeeded. */
  let isServerKnown = !options.opened.unsaved;
  let foreign: ServerBody | null = null;
  /** The last save on this computer failed. */
  let hasNoRoom = false;
  let retries = 0;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  /** While it runs, the project list is not requested again. */
  let listTimer: ReturnType<typeof setTimeout> | undefined;
  let closed = false;

  const localSaves = createSaveWaiters<void>();
  const remoteSaves = createSaveWaiters<{ revision: number; acceptedSequence: null }>();
  const savingLocally = createDebouncedRun(() => void saveLocally(), LOCAL_SAVE_TIMES);
  const savingRemotely = createDebouncedRun(() => void save(), REMOTE_SAVE_TIMES);

  const show = (next: SavingState) => state.setState(next, true);
  const isStopped = () => closed || isConflict(state.getState());
  /** True if a crash would lose nothing. */
  const isSavedLocally = () => content === localContent || content === savedContent;
  const describeCopy = (unsaved: boolean): LocalBodyInfo => ({
    ...place,
    ...options.row(),
    revision: base.revision,
    lifecycleVersion,
    ancestors,
    unsaved,
    keptAt: Date.now(),
  });

  /** Returns the saved content. Never rejects, because the edits may still reach the server. */
  async function saveLocally(): Promise<BoardContent> {
    savingLocally.cancel();
    const waiting = localSaves.take();
    const wanted = content;
    if (wanted !== localContent) {
      const isUnsaved = wanted !== savedContent;
      const base = isUnsaved ? serverContent : null;
      try {
        await localBodies.save(
          describeCopy(isUnsaved),
          wanted,
          base === localBase ? null : base,
          base === localContent,
        );
        localBase = base;
      } catch (error) {
        console.error('[board:autosave] the body could not be kept on this computer:', messageOf(error));
        setNoRoom(true);
        waiting.requeue();
        return wanted;
      }
      localContent = wanted;
    }
    setNoRoom(false);
    waiting.resolve();
    return wanted;
  }

  function setNoRoom(isSo: boolean): void {
    if (hasNoRoom === isSo) return;
    hasNoRoom = isSo;
    const shown = state.getState();
    if (isConflict(shown)) show({ ...shown, hasNoRoom });
  }

  async function save(): Promise<void> {
    savingRemotely.cancel();
    clearTimeout(retryTimer);
    await saveLocally();
    await rows.enqueue(boardId, async () => {
      for (let step = 0; step < MOST_STEPS; step += 1) if (!(await saveStep())) return;
      retryLater();
    });
  }

  /** Returns true if it has to be called again at once. */
  async function saveStep(): Promise<boolean> {
    if (content === savedContent || isStopped()) return false;
    if (!options.mayWrite()) {
      waitForList();
      return options.isListed() ? false : checkForDeletion();
    }
    // Read the server's content before sending again. With one unanswered save at most, we can recognize our own content.
    if (base.revision === null || !isServerKnown) return reconcile();
    const waiting = remoteSaves.take();
    const sent = await saveLocally();
    const fingerprint = fingerprintOf(boardId, sent);
    // All edits were undone. Skip the save, unless an earlier one may still arrive: a new revision is needed to reject it.
    if (ancestors.length === 1 && isSameFingerprint(fingerprint, ancestors[0])) {
      waiting.resolve({ revision: base.revision, acceptedSequence: null });
      return confirmSaved(sent);
    }

    show({ status: 'saving' });
    isServerKnown = false;
    ancestors = withAncestor(ancestors, fingerprint);
    const outcome = await options.save({ content: sent, revision: base.revision, lifecycleVersion });
    if (outcome.kind !== 'saved') {
      waiting.requeue();
      return closed ? false : recover(outcome);
    }
    const { revision, updatedAt } = outcome;
    // Don't use `advanceRevision` here: another open board of the project would then overwrite the schedule that was just
    // saved with its older one.
    base.revision = revision;
    rows.noteRevision(boardId, revision);
    waiting.resolve({ revision, acceptedSequence: null });
    if (closed) return false;
    ancestors = [fingerprint];
    isServerKnown = true;
    options.onSaved({ content: sent, revision, updatedAt });
    return confirmSaved(sent);
  }

  /** The server has this content. Returns false, because newer edits are sent with the next save. */
  async function confirmSaved(held: BoardContent): Promise<false> {
    retries = 0;
    endListTimer();
    savedContent = held;
    serverContent = held;
    if (content !== held) {
      savingRemotely.schedule();
      return false;
    }
    show({ status: 'saved' });
    await markLocalCopySaved(held).catch((error) => {
      console.warn('[board:autosave] a saved body stays marked:', messageOf(error));
    });
    return false;
  }

  async function markLocalCopySaved(held: BoardContent): Promise<void> {
    if (held === localContent) return localBodies.update(describeCopy(false));
    await saveLocally();
    if (closed || content !== held || held === localContent) return;
    // No space left. Delete the older copy, which would be sent as unsynced edits at the next start.
    localContent = null;
    await localBodies.remove(place);
  }

  async function recover(outcome: Exclude<SaveOutcome, { kind: 'saved' }>): Promise<boolean> {
    switch (outcome.kind) {
      case 'stale':
        return reconcile();
      case 'moved':
        options.onMoved(outcome.projectId);
        return true;
      case 'gone':
        return stop({ status: 'deleted-elsewhere' }, { code: outcome.code, serverRevision: null });
      case 'blocked':
        // The board was shared after the project list was read.
        return waitForList();
      case 'unreachable':
        return retryLater();
      case 'refused':
        if (hasNoRoom) return retryLater();
        show({ status: 'refused', code: outcome.code });
        return false;
    }
  }

  /** The row is no longer in the list. Ask the server, because retrying is useless if it is deleted. */
  async function checkForDeletion(): Promise<false> {
    const { kind } = await options.read();
    if (closed) return false;
    return kind === 'gone' ? stop({ status: 'deleted-elsewhere' }, ROW_GONE) : false;
  }

  async function reconcile(): Promise<boolean> {
    const read = await options.read();
    if (closed) return false;
    if (read.kind === 'unreachable') return retryLater();
    if (read.kind === 'gone') return stop({ status: 'deleted-elsewhere' }, ROW_GONE);
    const { body } = read;
    const reconciled = reconcileBody({
      boardId,
      mine: content,
      theirs: body.content,
      ancestors,
      base: serverContent,
    });
    if (reconciled.kind === 'conflict' || body.isNewerFormat) {
      foreign = body;
      const latch = { code: 'board_save_stale', serverRevision: body.revision };
      return stop({ status: 'newer-elsewhere', ...(body.isNewerFormat && { isNewerFormat: true }) }, latch);
    }
    rebaseOn(body);
    if (reconciled.kind === 'joined') showForeign(reconciled.content);
    return true;
  }

  function rebaseOn(body: ServerBody): void {
    // If the revision is the same, an earlier save without a response may still arrive.
    const inFlight = body.revision === base.revision ? ancestors.slice(1) : [];
    ancestors = [fingerprintOf(boardId, body.content), ...inFlight];
    base.revision = body.revision;
    // Otherwise, the next merge would take edits that the server already has for new ones.
    serverContent = body.content;
    lifecycleVersion = body.lifecycleVersion;
    isServerKnown = true;
    rows.noteRevision(boardId, body.revision);
  }

  function showForeign(next: BoardContent): void {
    content = next;
    options.onForeignContent(next);
  }

  function retryLater(): false {
    showWaiting('offline');
    clearTimeout(retryTimer);
    retryTimer = setTimeout(() => void save(), nextDelay());
    return false;
  }

  /**
   * Requests the project list, which says whether the board is shared. Every new list triggers another attempt to save.
   * If that requested the list again at once, the requests would never stop.
   */
  function waitForList(): false {
    showWaiting('sharing');
    if (listTimer) return false;
    listTimer = setTimeout(() => {
      endListTimer();
      void save();
    }, nextDelay());
    options.onSharingUnknown();
    return false;
  }

  function endListTimer(): void {
    clearTimeout(listTimer);
    listTimer = undefined;
  }

  function showWaiting(reason: 'offline' | 'sharing'): void {
    show({ status: 'waiting', reason: hasNoRoom ? 'no-room' : reason });
  }

  function nextDelay(): number {
    const delay = Math.min(FIRST_RETRY_MS * 2 ** retries, LONGEST_RETRY_MS);
    retries += 1;
    return delay;
  }

  function stop(conflict: Conflict, latch: SaveLatch): false {
    rows.latch(boardId, latch);
    show({ ...conflict, ...(hasNoRoom && { hasNoRoom }) });
    // The change of the state may have resolved the conflict already.
    if (isConflict(state.getState())) options.onConflict?.(conflict.status, base.revision);
    return false;
  }

  /** The row may have been restored from the trash. */
  async function checkForRestore(): Promise<void> {
    if (!options.isListed()) return;
    const { kind } = await options.read();
    if (kind !== 'body' || closed) return;
    rows.unlatch(boardId);
    isServerKnown = false;
    show({ status: 'saving' });
    savingRemotely.schedule();
  }

  /** Call it with the user's choice. With "mine", the edits of this window replace those of others to the same things. */
  async function resolveConflict(choice: 'mine' | 'theirs'): Promise<void> {
    if (!foreign || (choice === 'mine' && foreign.isNewerFormat)) return;
    const theirs = foreign;
    foreign = null;
    rows.unlatch(boardId);
    const chosen =
      choice === 'mine' ? preferEdits({ base: serverContent, mine: content, theirs: theirs.content }) : theirs.content;
    if (!theirs.isNewerFormat) rebaseOn(theirs);
    show({ status: 'saving' });
    if (choice === 'theirs') {
      showForeign(chosen);
      await confirmSaved(chosen);
      // There may be an even newer version by now.
      void rows.enqueue(boardId, loadNewest);
      return;
    }
    if (!isSameFingerprint(fingerprintOf(boardId, chosen), fingerprintOf(boardId, content))) showForeign(chosen);
    await save();
  }

  /** Loads the newest version if this window has no unsynced edits. */
  async function loadNewest(): Promise<void> {
    if (content !== savedContent || isStopped()) return;
    const read = await options.read();
    if (read.kind !== 'body' || closed || content !== savedContent) return;
    if (read.body.isNewerFormat) return options.onNewerFormat?.();
    const isOther = !isSameFingerprint(fingerprintOf(boardId, read.body.content), ancestors[0]);
    rebaseOn(read.body);
    if (isOther) showForeign(read.body.content);
    await confirmSaved(content);
  }

  if (options.opened.unsaved) {
    localContent = content;
    // The window may have sent it just before it was closed.
    ancestors = withAncestor(ancestors, fingerprintOf(boardId, content));
  } else {
    savedContent = content;
    serverContent = content;
    savingLocally.schedule();
  }

  return {
    state,
    get content() {
      return content;
    },
    isSavedLocally,
    /** Returns null if the server has all edits. */
    unsavedEdits(): RowEdits | null {
      if (content === savedContent) return null;
      return unsyncedEditsOf(boardId, { content, base: serverContent, ancestors });
    },
    /** Call it after every edit. Returns at once, with promises for both saves. */
    change(next: BoardContent): CommitReceipt {
      content = next;
      if (state.getState().status === 'saved') show({ status: 'saving' });
      savingLocally.schedule();
      if (!isStopped()) savingRemotely.schedule();
      return { savedLocally: localSaves.next(), savedRemotely: remoteSaves.next() };
    },
    saveLocally,
    save,
    resolveConflict,
    /** Call it when the list has a new revision, or shows a deleted row again. */
    followRow: (): Promise<void> =>
      rows.enqueue(boardId, async () => {
        if (state.getState().status === 'deleted-elsewhere') await checkForRestore();
        else if ((rows.revisionOf(boardId) ?? 0) > (base.revision ?? 0)) await loadNewest();
      }),
    /** Without unsynced edits, shows what another computer has saved since. */
    loadLatest: (): Promise<void> => rows.enqueue(boardId, loadNewest),
    close(): void {
      closed = true;
      savingLocally.cancel();
      savingRemotely.cancel();
      clearTimeout(retryTimer);
      endListTimer();
      base.release();
    },
  };
}
