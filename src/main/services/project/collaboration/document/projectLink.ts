/**
 * All boards of a project share its planning, which is stored in a separate document. The window only sees the board's
 * document. This module opens a second connection, the project link, and copies the planning between the two documents.
 */
import { randomUUID } from 'node:crypto';
import * as Y from 'yjs';
import {
  BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
  BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
  documentTypes,
} from '../../../../../shared/board/collaboration/documentLayout.ts';
import { isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import type { BoardCollaborationEventDetails } from '../../../../../shared/channels/boardCollaboration.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, createConnectionRecord, isReadyIn, ORIGINS } from '../connectionRecord.ts';
import { protocolError } from '../inputs.ts';
import { createPlanningEdits, type PlanningEdits } from './planningEdits.ts';
import { relayChanges } from './recordDocument.ts';
import { hasUnsyncedChanges, receiptKey } from './saveState.ts';

export function createProjectLinks(parts: ConnectionParts) {
  const planningEdits = new WeakMap<ConnectionRecord, PlanningEdits>();
  const announce = (board: ConnectionRecord) => parts.emitDurableSyncIfReady(board, board.providerGeneration);

  /** Throws the error of the link's connection. */
  async function connectProjectLink(board: ConnectionRecord): Promise<void> {
    // Copying the planning would change a document, which a reader must not do.
    if (isReadOnly(board)) {
      skip(board);
      return;
    }
    const link = createConnectionRecord({
      ...board,
      kind: 'project',
      parent: board,
      documentName: `board:${board.boardId}:project`,
      requestToken: Symbol('project link'),
      initialState: projectDocumentOf(board),
      projectLinkState: 'none',
    });
    relayChanges(link, parts);
    board.projectLink = link;
    board.projectLinkState = 'linked';
    try {
      await parts.startProvider(link, 'initial');
    } catch (error) {
      const isUninitialized = codeOf(error) === 'collaboration-not-initialized' && isReadOnly(board);
      if (!isUninitialized || board.closed || board.projectLink !== link) throw error;
      await parts.removeRecord(link);
      skip(board);
      return;
    }
    if (board.closed || link.closed || board.projectLink !== link) throw protocolError('board_collaboration_cancelled');
    bridgePlanning(board, link);
    parts.scheduleRevalidation(link);
    announce(board);
  }

  function skip(board: ConnectionRecord): void {
    board.projectLink = null;
    board.projectLinkState = 'skipped';
    announce(board);
  }

  function bridgePlanning(board: ConnectionRecord, link: ConnectionRecord): void {
    const [boardPlanning, linkPlanning] = [planningOf(board), planningOf(link)];
    const isBridged = () => !board.closed && !link.closed && board.projectLink === link;
    const toBoard = (keys: Iterable<string>) =>
      copyPlanning(
        link,
        board,
        [...keys].filter((key) => !board.pendingPlanningKeys.has(key)),
      );
    const edits = createPlanningEdits();
    planningEdits.set(board, edits);
    toBoard(new Set([...linkPlanning.keys(), ...boardPlanning.keys()]));
    boardPlanning.observe(({ keysChanged }, { origin }) => {
      if (!isBridged() || (origin !== ORIGINS.window && origin !== ORIGINS.initialize)) return;
      for (const key of keysChanged) change(key);
      flushPlanning(board);
    });
    linkPlanning.observe(({ keysChanged }, { origin }) => {
      if (!isBridged() || origin === null || origin !== link.providerRemoteOrigin) return;
      toBoard(keysChanged);
      // Somebody wrote at the same time as this computer, and Yjs has kept only the other list.
      for (const key of keysChanged) {
        const arrived = linkPlanning.get(key);
        const restored = board.pendingPlanningKeys.has(key) ? arrived : edits.restore(key, arrived);
        if (restored === arrived) continue;
        change(key);
        board.doc.transact(() => boardPlanning.set(key, structuredClone(restored)), ORIGINS.planning);
      }
      flushPlanning(board);
    });

    function change(key: string): void {
      edits.begin(key, linkPlanning.get(key));
      board.pendingPlanningKeys.add(key);
    }
  }

  /** Returns true if something was written. */
  function flushPlanning(board: ConnectionRecord): boolean {
    const { projectLink: link, pendingPlanningKeys } = board;
    if (board.closed || !pendingPlanningKeys.size || !link || !canWrite(link)) return false;
    const accepted = link.acceptedUpdateSequence;
    if (!Number.isSafeInteger(accepted + 1)) return false;
    const keys = [...pendingPlanningKeys];
    pendingPlanningKeys.clear();
    mergeEdits(board, link, keys);
    // Increase it first, because the provider reports the unsynced change during the write.
    link.acceptedUpdateSequence = accepted + 1;
    const isWritten = copyPlanning(board, link, keys);
    if (!isWritten) link.acceptedUpdateSequence = accepted;
    return isWritten;
  }

  /** While the edits waited for a connection, others may have edited the same lists. */
  function mergeEdits(board: ConnectionRecord, link: ConnectionRecord, keys: readonly string[]): void {
    const [boardPlanning, linkPlanning] = [planningOf(board), planningOf(link)];
    for (const key of keys) {
      const edited = boardPlanning.get(key);
      const merged = planningEdits.get(board)?.finish(key, edited, linkPlanning.get(key)) ?? edited;
      if (merged === undefined || isSameValue(merged, edited)) continue;
      board.doc.transact(() => boardPlanning.set(key, structuredClone(merged)), ORIGINS.planning);
    }
  }

  function handleLinkEvent(link: ConnectionRecord, details: BoardCollaborationEventDetails): void {
    const { parent: board } = link;
    if (!board || board.closed || board.projectLink !== link) return;
    if (details.type === 'sync') {
      flushPlanning(board);
      announce(board);
    }
    if (details.type !== 'status') return;
    if (details.status === 'connected') {
      flushPlanning(board);
      announce(board);
    } else if (details.status === 'disconnected' && details.reason === 'collaboration-connection-pending') {
      parts.sendEvent(board, details, { token: false });
    } else if (details.status === 'closed') {
      closeBoardWithLink(board, details.reason);
    }
  }

  function closeBoardWithLink(board: ConnectionRecord, linkReason: string | undefined): void {
    if (!parts.isAccountContextCurrent(board, { token: false })) {
      parts.closeForContextChange(board);
      return;
    }
    const isNameRefused = linkReason === 'collaboration-canvas-documents-off';
    const reason = isNameRefused
      ? 'collaboration-unavailable'
      : (linkReason ?? 'board_collaboration_project_link_closed');
    parts.sendEvent(board, { type: 'status', status: 'closed', reason }, { token: false });
    void parts.removeRecord(board);
  }

  return { connectProjectLink, handleLinkEvent, isProjectLinkSettled, projectLinkKey };
}

/** A board counts as saved only if its changes to the planning are saved, too. */
export function isProjectLinkSettled({ projectLink: link, projectLinkState, pendingPlanningKeys }: ConnectionRecord) {
  if (projectLinkState !== 'linked') return projectLinkState !== 'pending';
  if (pendingPlanningKeys.size || !link || link.closed || !isReadyIn(link, link.providerGeneration)) return false;
  if (isReadOnly(link)) return true;
  const isAcknowledged = !hasUnsyncedChanges(link) && link.acceptedUpdateSequence === link.durableUpdateSequence;
  return isAcknowledged && link.durableStoreReceipt?.generation === link.providerGeneration;
}

export function projectLinkKey(board: ConnectionRecord): string {
  const { projectLink: link, projectLinkState } = board;
  if (projectLinkState !== 'linked' || !link) return projectLinkState;
  const { providerGeneration, durableUpdateSequence } = link;
  return JSON.stringify([isProjectLinkSettled(board), providerGeneration, durableUpdateSequence, receiptKey(link)]);
}

const isReadOnly = ({ authorizedScope }: ConnectionRecord) => authorizedScope === 'readonly';

function canWrite(link: ConnectionRecord): boolean {
  const isReady = isReadyIn(link, link.providerGeneration) && link.transportReady;
  return !link.closed && isReady && link.authorizedScope === 'read-write';
}

/** Creates the project's document if the server has none: no nodes, only the planning of this board. */
function projectDocumentOf(board: ConnectionRecord): Uint8Array {
  const project = new Y.Doc();
  const { metadata, planning } = documentTypes(project);
  project.transact(() => {
    const values = {
      documentSchemaVersion: BOARD_COLLABORATION_DOCUMENT_SCHEMA_VERSION,
      documentId: `board_collab_${randomUUID()}`,
      boardId: board.boardId,
      boardSnapshotSchemaVersion: BOARD_COLLABORATION_SNAPSHOT_SCHEMA_VERSION,
      drawStrokesMap: {},
      globalReferences: [],
      objectAnalysis: {},
    };
    for (const [key, value] of Object.entries(values)) metadata.set(key, value);
    for (const [key, value] of planningOf(board).entries()) planning.set(key, structuredClone(value));
  }, ORIGINS.initialize);
  const state = Y.encodeStateAsUpdate(project);
  project.destroy();
  return state;
}

function copyPlanning(from: ConnectionRecord, to: ConnectionRecord, keys: readonly string[]): boolean {
  const [source, target] = [planningOf(from), planningOf(to)];
  const changed = keys.filter((key) =>
    source.has(key) ? !target.has(key) || !isSameValue(source.get(key), target.get(key)) : target.has(key),
  );
  if (!changed.length) return false;
  to.doc.transact(() => {
    for (const key of changed) {
      if (source.has(key)) target.set(key, structuredClone(source.get(key)));
      else target.delete(key);
    }
  }, ORIGINS.planning);
  return true;
}

function planningOf({ doc }: ConnectionRecord): Y.Map<unknown> {
  return doc.getMap('boardPlanning');
}
