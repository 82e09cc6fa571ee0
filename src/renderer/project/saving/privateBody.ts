/**
 * The body of one open board that lives in its own row. Every edit is kept on this computer first and saved to the
 * server a moment later, always as a step from the body that the server is known to hold.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { BoardContent, CommitReceipt } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardRows, SaveLatch } from './boardRows.ts';
import { fingerprintOf, isSameFingerprint, reconcileBody, withAncestor } from './bodyFingerprints.ts';
import type { BodyPlace, SaveOutcome } from './bodySave.ts';
import type { LocalBodies, LocalBodyInfo } from './localBodies.ts';
import { createSaveWaiters } from './saveWaiters.ts';

export type SavingState =
  | { status: 'saved' }
  | { status: 'saving' }
  /** Saving goes on by itself. Kept on this computer, except where it has no room: then only the window holds it. */
  | { status: 'waiting'; reason: 'offline' | 'sharing' | 'storage-full' | 'no-room' }
  /** Somebody saved another version. The person chooses; until then this one is kept here. */
  | { status: 'newer-elsewhere'; isNewerFormat?: boolean; hasNoRoom?: boolean }
  | { status: 'deleted-elsewhere'; hasNoRoom?: boolean }
  /** The server does not take this body; it is tried again with the next edit. */
  | { status: 'refused'; code: string };

/** Saving has stopped until its person has chosen. */
export type Conflict = Extract<SavingState, { status: 'newer-elsewhere' | 'deleted-elsewhere' }>;

export function isConflict(state: SavingState): state is Conflict {
  return state.status === 'newer-elsewhere' || state.status === 'deleted-elsewhere';
}

export interface ServerBody {
  content: BoardContent;
  revision: number;
  lifecycleVersion: number | null;
  /** A newer program wrote it. Nothing here may stand on it: a save would drop what this one cannot read. */
  isNewerFormat?: boolean;
}

export type ServerRead = { kind: 'body'; body: ServerBody } | { kind: 'gone' } | { kind: 'unreachable' };

/** What the body stands on when it is opened. */
export interface OpenedBody extends Pick<LocalBodyInfo, 'revision' | 'lifecycleVersion' | 'ancestors' | 'unsaved'> {
  content: BoardContent;
}

export interface PrivateBodyOptions {
  place: Omit<BodyPlace, 'projectId'>;
  opened: OpenedBody;
  rows: BoardRows;
  kept: LocalBodies;
  /** What the row is called now, and where it lies. */
  row: () => Pick<LocalBodyInfo, 'name' | 'projectId' | 'canvasName'>;
  /** False when the server's lists do not name the row, which may then be deleted. */
  isListed: () => boolean;
  /** False while nobody can say whether the row may be written. */
  mayWrite: () => boolean;
  /** The row waits for its sharing state to be read again. */
  onSharingUnknown: () => void;
  save: (body: ServerBody) => Promise<SaveOutcome>;
  read: () => Promise<ServerRead>;
  onMoved: (projectId: string) => void;
  onSaved: (saved: { content: BoardContent; revision: number; updatedAt: string }) => void;
  /** Shows content that did not come from this window. */
  onForeignContent: (content: BoardContent) => void;
  /** With the revision that the own version stands on. */
  onConflict?: (status: Conflict['status'], revision: number | null) => void;
  /** The row can only be looked at from now on, and this window owes it nothing. */
  onNewerFormat?: () => void;
}

const KEEP_TIMES = { delayMs: 300, longestMs: 2_000 };
const SAVE_TIMES = { delayMs: 1_500, longestMs: 10_000 };
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 60_000;
/** More than this in one go means that the server's words contradict each other. */
const MOST_STEPS = 5;
const ROW_GONE = { code: 'board_not_found', serverRevision: null };

export function createPrivateBody(options: PrivateBodyOptions) {
  const { place, rows, kept } = options;
  const { boardId } = place;
  const state: StoreApi<SavingState> = createStore(() => ({ status: options.opened.unsaved ? 'saving' : 'saved' }));
  const base = rows.trackRevision(boardId, options.opened.revision);
  let { content, lifecycleVersion, ancestors } = options.opened;
  let localContent: BoardContent | null = null;
  let savedContent: BoardContent | null = null;
  /** Whether it holds the first ancestor. Unknown while a save may have arrived that was never answered. */
  let isServerKnown = !options.opened.unsaved;
  let foreign: ServerBody | null = null;
  /** The last attempt to keep the body here failed. */
  let hasNoRoom = false;
  let retries = 0;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let closed = false;

  const localSaves = createSaveWaiters<void>();
  const remoteSaves = createSaveWaiters<{ revision: number; acceptedSequence: null }>();
  const keeping = createDebouncedRun(() => void saveLocally(), KEEP_TIMES);
  const saving = createDebouncedRun(() => void save(), SAVE_TIMES);

  const show = (next: SavingState) => state.setState(next, true);
  const isStopped = () => closed || isConflict(state.getState());
  /** Nothing would be lost if this computer stopped now. */
  const isSavedLocally = () => content === localContent || content === savedContent;
  const markOf = (unsaved: boolean): LocalBodyInfo => ({
    ...place,
    ...options.row(),
    revision: base.revision,
    lifecycleVersion,
    ancestors,
    unsaved,
    keptAt: Date.now(),
  });

  /** Answers the content that it kept. Never fails: what this computer cannot keep may still reach the server. */
  async function saveLocally(): Promise<BoardContent> {
    keeping.cancel();
    const waiting = localSaves.take();
    const wanted = content;
    if (wanted !== localContent) {
      try {
        await kept.keep(markOf(wanted !== savedContent), wanted);
      } catch (error) {
        console.error('[board:autosave] the body could not be kept on this computer:', messageOf(error));
        noteNoRoom(true);
        waiting.requeue();
        return wanted;
      }
      localContent = wanted;
    }
    noteNoRoom(false);
    waiting.resolve();
    return wanted;
  }

  function noteNoRoom(isSo: boolean): void {
    if (hasNoRoom === isSo) return;
    hasNoRoom = isSo;
    const shown = state.getState();
    if (isConflict(shown)) show({ ...shown, hasNoRoom });
  }

  async function save(): Promise<void> {
    saving.cancel();
    clearTimeout(retryTimer);
    await saveLocally();
    await rows.enqueue(boardId, async () => {
      for (let step = 0; step < MOST_STEPS; step += 1) if (!(await saveStep())) return;
      retryLater('offline');
    });
  }

  /** Answers whether another step should follow at once. */
  async function saveStep(): Promise<boolean> {
    if (content === savedContent || isStopped()) return false;
    if (!options.mayWrite()) {
      options.onSharingUnknown();
      return options.isListed() ? retryLater('sharing') : checkForDeletion();
    }
    // One body at most is out without an answer, so that it can still be told from a foreign one after days of edits.
    if (base.revision === null || !isServerKnown) return reconcile();
    const waiting = remoteSaves.take();
    const sent = await saveLocally();
    const fingerprint = fingerprintOf(boardId, sent);
    // Unless an older body may still arrive: only a newer revision keeps that out.
    if (ancestors.length === 1 && isSameFingerprint(fingerprint, ancestors[0])) {
      waiting.resolve({ revision: base.revision, acceptedSequence: null });
      return settle(sent);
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
    rows.advanceRevision(boardId, base.revision, revision);
    waiting.resolve({ revision, acceptedSequence: null });
    if (closed) return false;
    ancestors = [fingerprint];
    isServerKnown = true;
    options.onSaved({ content: sent, revision, updatedAt });
    return settle(sent);
  }

  /** The server holds this content; what was written since comes with the next gathered save. */
  async function settle(held: BoardContent): Promise<false> {
    retries = 0;
    savedContent = held;
    if (content !== held) {
      saving.schedule();
      return false;
    }
    show({ status: 'saved' });
    await keepAsSaved(held).catch((error) => {
      console.warn('[board:autosave] a saved body stays marked:', messageOf(error));
    });
    return false;
  }

  async function keepAsSaved(held: BoardContent): Promise<void> {
    if (held === localContent) return kept.mark(markOf(false));
    await saveLocally();
    if (closed || content !== held || held === localContent) return;
    // There is no room for it. The older body that lies here would be taken for unsaved work at the next start.
    localContent = null;
    await kept.drop(place);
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
        // Somebody shared the board since the lists were read.
        options.onSharingUnknown();
        return retryLater('sharing');
      case 'unreachable':
        return retryLater('offline');
      case 'refused':
        if (hasNoRoom) return retryLater('offline');
        show({ status: 'refused', code: outcome.code });
        return false;
    }
  }

  /** A row that left the list would be waited for in vain when it is deleted, which only the server can tell. */
  async function checkForDeletion(): Promise<false> {
    const { kind } = await options.read();
    if (closed) return false;
    return kind === 'gone' ? stop({ status: 'deleted-elsewhere' }, ROW_GONE) : retryLater('sharing');
  }

  async function reconcile(): Promise<boolean> {
    const read = await options.read();
    if (closed) return false;
    if (read.kind === 'unreachable') return retryLater('offline');
    if (read.kind === 'gone') return stop({ status: 'deleted-elsewhere' }, ROW_GONE);
    const { body } = read;
    const reconciled = reconcileBody({ boardId, mine: content, theirs: body.content, ancestors });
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
    // At the same revision a save that was not answered may still arrive.
    const inFlight = body.revision === base.revision ? ancestors.slice(1) : [];
    ancestors = [fingerprintOf(boardId, body.content), ...inFlight];
    base.revision = body.revision;
    lifecycleVersion = body.lifecycleVersion;
    isServerKnown = true;
    rows.noteRevision(boardId, body.revision);
  }

  function showForeign(next: BoardContent): void {
    content = next;
    options.onForeignContent(next);
  }

  function retryLater(reason: 'offline' | 'sharing'): false {
    show({ status: 'waiting', reason: hasNoRoom ? 'no-room' : reason });
    const delay = Math.min(FIRST_RETRY_MS * 2 ** retries, LONGEST_RETRY_MS);
    retries += 1;
    clearTimeout(retryTimer);
    retryTimer = setTimeout(() => void save(), delay);
    return false;
  }

  function stop(conflict: Conflict, latch: SaveLatch): false {
    rows.latch(boardId, latch);
    show({ ...conflict, ...(hasNoRoom && { hasNoRoom }) });
    options.onConflict?.(conflict.status, base.revision);
    return false;
  }

  /** Somebody may have taken the row out of the trash. */
  async function checkForRestore(): Promise<void> {
    if (!options.isListed()) return;
    const { kind } = await options.read();
    if (kind !== 'body' || closed) return;
    rows.unlatch(boardId);
    isServerKnown = false;
    show({ status: 'saving' });
    saving.schedule();
  }

  /** After the person's choice. `mine` writes over the other version, which has to be seen before it can be chosen. */
  async function resolveConflict(choice: 'mine' | 'theirs'): Promise<void> {
    if (!foreign || (choice === 'mine' && foreign.isNewerFormat)) return;
    const theirs = foreign;
    foreign = null;
    rows.unlatch(boardId);
    if (!theirs.isNewerFormat) rebaseOn(theirs);
    show({ status: 'saving' });
    if (choice === 'theirs') {
      showForeign(theirs.content);
      await settle(theirs.content);
      // It may have gone on since it was found.
      void rows.enqueue(boardId, loadNewest);
    } else await save();
  }

  /** Where this window has no edits of its own. */
  async function loadNewest(): Promise<void> {
    if (content !== savedContent || isStopped()) return;
    const read = await options.read();
    if (read.kind !== 'body' || closed || content !== savedContent) return;
    if (read.body.isNewerFormat) return options.onNewerFormat?.();
    const isOther = !isSameFingerprint(fingerprintOf(boardId, read.body.content), ancestors[0]);
    rebaseOn(read.body);
    if (isOther) showForeign(read.body.content);
    await settle(content);
  }

  if (options.opened.unsaved) {
    localContent = content;
    // It may have been sent in the last moment of an earlier window.
    ancestors = withAncestor(ancestors, fingerprintOf(boardId, content));
  } else {
    savedContent = content;
    keeping.schedule();
  }

  return {
    state,
    get content() {
      return content;
    },
    isSavedLocally,
    /** What the server has not taken yet; null when it has everything. */
    unsavedEdits: (): RowEdits | null => (content === savedContent ? null : { mine: content, base: savedContent }),
    /** Takes an edit. Nothing is waited for. */
    change(next: BoardContent): CommitReceipt {
      content = next;
      if (state.getState().status === 'saved') show({ status: 'saving' });
      keeping.schedule();
      if (!isStopped()) saving.schedule();
      return { savedLocally: localSaves.next(), savedRemotely: remoteSaves.next() };
    },
    saveLocally,
    save,
    resolveConflict,
    /** A list may have named another revision, or a row that was gone. */
    followRow: (): Promise<void> =>
      rows.enqueue(boardId, async () => {
        if (state.getState().status === 'deleted-elsewhere') await checkForRestore();
        else if ((rows.revisionOf(boardId) ?? 0) > (base.revision ?? 0)) await loadNewest();
      }),
    close(): void {
      closed = true;
      keeping.cancel();
      saving.cancel();
      clearTimeout(retryTimer);
      base.release();
    },
  };
}
