/**
 * The window's copy of a shared board. It merges the edits of this window with those from the server, and is saved on this
 * computer for offline work.
 */
import * as Y from 'yjs';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import {
  applyRemoteUpdate,
  type CollaborationBinding,
  createCollaborationBinding,
  disposeCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { type RowEdits, withChangesOfOthers } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { Reconnection } from '../../../shared/board/collaboration/concurrentTexts.ts';
import {
  findEditedDeletions,
  mergeUnsyncedEdits,
  restoreEditedTexts,
  restoreWrittenTexts,
} from '../../../shared/board/collaboration/editedDeletions.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type EditDelivery, KEPT_AFTER_SENDING_MS } from './editDelivery.ts';
import type { UnsentEdit, UnsentEdits } from './unsentEdits.ts';

/**
 * Saving a large board takes a moment, so wait until editing pauses. A crash loses nothing: each edit is also saved by itself,
 * and stays until the copy contains it.
 */
const KEEP_TIMES = { delayMs: 10_000, maxWaitMs: KEPT_AFTER_SENDING_MS - 5_000 };
/** For a document that has just arrived. Edits that were saved by themselves can only be opened together with it. */
const KEEP_FIRST_TIMES = { delayMs: 2_000, maxWaitMs: 2_000 };
/** Renders simultaneous changes by several people together. */
const FOREIGN_TIMES = { delayMs: 30, maxWaitMs: 50 };

export interface SharedDocumentOptions {
  boardId: ProjectId;
  unsent: UnsentEdits;
  edits: EditDelivery;
  /** Returns null until the server has granted access. */
  scope: () => CollaborationScope | null;
  /** The content has changed, but not by an edit of this window. */
  onChange: () => void;
  /** An update could not be merged, so the document has to be loaded again. */
  onBroken: () => void;
}

export function createSharedDocument({ boardId, unsent, edits, scope, onChange, onBroken }: SharedDocumentOptions) {
  const showing = createDebouncedRun(showForeign, FOREIGN_TIMES);
  const keeping = createDebouncedRun(() => void keep(), KEEP_TIMES);
  const keepingFirst = createDebouncedRun(() => void keep(), KEEP_FIRST_TIMES);
  let binding: CollaborationBinding | null = null;
  let foreign: Uint8Array[] = [];
  /** The content without the edits that the server lacks. */
  let storedContent: BoardContent | null = null;
  /** The copy on this computer was saved while it contained unsynced edits. */
  let isCopyUnsynced = false;
  /** The main process rejected an edit. The unsynced edits have to be applied to a new document. */
  let isBroken = false;

  function install(update: Uint8Array, documentId: string | null = null, stored: BoardContent | null = null): void {
    foreign = [];
    if (binding && (isBroken || (documentId ?? documentIdOf(binding)) !== documentIdOf(binding))) {
      replaceDocument(binding, update);
    } else if (binding) {
      const missed = Y.diffUpdate(update, Y.encodeStateVector(binding.doc));
      const unsynced = storedContent && edits.isPending() ? { base: storedContent, mine: binding.snapshot } : null;
      const deletions = unsynced && findEditedDeletions(binding, unsynced.base, update);
      applyForeign(binding, missed, { isReconnected: true, unsynced });
      if (deletions) restoreEditedTexts(binding, deletions);
      if (unsynced) restoreWrittenTexts(binding, unsynced);
    } else {
      binding = createDocument(update);
      const earlier = edits.of(documentIdOf(binding));
      // The copy may lack edits that the server has received. If they counted as unsynced, a text that others have deleted
      // since would return.
      const received = earlier.filter(({ isAcknowledged }) => isAcknowledged);
      const unsynced = earlier.filter(({ isAcknowledged }) => !isAcknowledged);
      const copied = binding.snapshot;
      writeEarlierEdits(binding, received);
      storedContent = binding.snapshot;
      if (unsynced.length && stored) storedContent = withChangesOfOthers(stored, { base: copied, mine: storedContent });
      writeEarlierEdits(binding, unsynced);
      // Not before: the copy may be older than the last edits.
      if (unsynced.length) binding.texts.noteUnsaved(binding.types, binding.snapshot, storedContent);
    }
    noteStored();
    keepingFirst.schedule();
    onChange();
  }

  /** Adds edits of an earlier window. */
  function writeEarlierEdits(current: CollaborationBinding, earlier: readonly UnsentEdit[]): void {
    try {
      if (earlier.length) applyRemoteUpdate(current, Y.mergeUpdates(earlier.map(({ update }) => update)));
    } catch (error) {
      // Delete them, or the board could never be opened again.
      console.error('[board-collaboration] earlier edits could not be read:', messageOf(error));
      void edits.drop(edits.take(documentIdOf(current)));
    }
  }

  function createDocument(update: Uint8Array): CollaborationBinding {
    const created = createCollaborationBinding({ boardId, state: update });
    const documentId = documentIdOf(created);
    created.hasPlanned = edits.isPending();
    created.doc.on('update', (change: Uint8Array, origin: unknown) => {
      keeping.schedule();
      if (origin !== REMOTE_ORIGIN) edits.add(documentId, change);
    });
    return created;
  }

  /** Applies the unsynced edits to the new document. */
  function replaceDocument(old: CollaborationBinding, update: Uint8Array): void {
    const unsaved = unsavedEdits();
    const next = createDocument(update);
    next.undoManager.continueFrom(old.undoManager);
    binding = next;
    storedContent = next.snapshot;
    isBroken = false;
    disposeCollaborationBinding(old);
    const oldEdits = edits.take(documentIdOf(old));
    if (unsaved) mergeUnsyncedEdits(next, unsaved);
    void edits.push().then(() => edits.drop(oldEdits));
  }

  function showForeign(): void {
    const updates = foreign;
    foreign = [];
    const [first] = updates;
    if (!first || !binding) return;
    try {
      applyForeign(binding, updates.length > 1 ? Y.mergeUpdates(updates) : first);
      noteStored();
      onChange();
    } catch (error) {
      fail(error);
    }
  }

  /**
   * Also applies the changes of others to `storedContent`. Otherwise, they would count as unsynced edits of this window, and
   * overwrite newer changes when the document is replaced.
   */
  function applyForeign(current: CollaborationBinding, update: Uint8Array, reconnection?: Reconnection): void {
    const { snapshot: base } = current;
    const mine = applyRemoteUpdate(current, update, reconnection);
    if (storedContent && edits.isPending()) storedContent = withChangesOfOthers(storedContent, { base, mine });
  }

  function fail(error: unknown): void {
    console.error('[board-collaboration] a change could not be merged:', messageOf(error));
    isBroken = true;
    onBroken();
  }

  function noteStored(): void {
    if (!binding || edits.isPending()) return;
    storedContent = binding.snapshot;
    // Save the copy again at once. After a crash, its edits would count as unsynced, and texts that others have deleted since
    // would return.
    if (isCopyUnsynced) void keep();
  }

  function unsavedEdits(): RowEdits | null {
    return binding && edits.isPending() ? { mine: binding.snapshot, base: storedContent, texts: binding.texts } : null;
  }

  async function keep(): Promise<void> {
    keeping.cancel();
    keepingFirst.cancel();
    const known = scope();
    if (!binding || !known) return;
    isCopyUnsynced = edits.isPending();
    const stored = isCopyUnsynced ? storedContent : null;
    await unsent.keepDocument({ state: Y.encodeStateAsUpdate(binding.doc), scope: known, stored }).catch((error) => {
      console.warn('[board-collaboration] the board was not kept for work without a connection:', messageOf(error));
      // Try again later, because the earlier copy may still contain unsynced edits.
      keeping.schedule();
    });
  }

  return {
    get binding() {
      return binding;
    },
    get documentId() {
      return binding && documentIdOf(binding);
    },
    /** Throws if the document cannot be read. */
    install,
    /** The same for a document that arrives over an open connection. */
    reinstall(update: Uint8Array, documentId: string): void {
      try {
        install(update, documentId);
      } catch (error) {
        fail(error);
      }
    },
    take(update: Uint8Array): void {
      foreign.push(update);
      showing.schedule();
    },
    /** Returns what the server lacks. That may include edits that it had acknowledged, if it crashed before storing them. */
    missingIn: (serverState: Uint8Array): Uint8Array | null =>
      binding && Y.encodeStateAsUpdate(binding.doc, Y.encodeStateVectorFromUpdate(serverState)),
    markBroken(): void {
      isBroken = true;
    },
    noteStored,
    unsavedEdits,
    keep,
    async close(): Promise<void> {
      showing.cancel();
      await keep();
    },
    dispose(): void {
      if (binding) disposeCollaborationBinding(binding);
      binding = null;
    },
  };
}

function documentIdOf({ types }: CollaborationBinding): string {
  return String(types.metadata.get('documentId'));
}
