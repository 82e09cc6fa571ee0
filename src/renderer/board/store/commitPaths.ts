/**
 * Functions with which the canvas and tools commit node edits. They refuse an edit if another account has signed in or
 * another board was opened since the edit began.
 */

import type {
  BoardCommand,
  BoardEnvelope,
  CommitResult,
  PlainRecord,
  RecordPatch,
  Size,
} from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type AccountScope, captureAccountScope, currentAccount } from '../../bridge/index.ts';

export interface MutationContext {
  /** The board that the edit belongs to, and the board that is shown now. */
  boardId: ProjectId;
  renderBoardId: string;
  /** The account that started the edit, and the account that is signed in now. */
  actorId: string | null;
  liveActorId: string | null;
  accountScope: AccountScope;
}

export interface CommitPathOptions {
  accountScope?: AccountScope;
  boardId?: ProjectId;
  renderBoardId?: string;
}

export interface NodeUpdate {
  nodeId: string;
  set?: PlainRecord;
  remove?: readonly string[];
}

export interface NodeResize extends Size {
  nodeId: string;
}

export interface CommitPathDependencies {
  /** The board that the canvas belongs to. */
  boardId: () => string;
  renderedBoardId: () => string;
  commitBoardMutation: (envelope: BoardEnvelope) => CommitResult;
}

export function createCommitPaths({ boardId, renderedBoardId, commitBoardMutation }: CommitPathDependencies) {
  function contextOf({ accountScope = captureAccountScope(), ...given }: CommitPathOptions): MutationContext {
    return {
      boardId: given.boardId ?? boardId(),
      renderBoardId: given.renderBoardId ?? renderedBoardId(),
      actorId: accountScope.userId,
      liveActorId: currentAccount().userId,
      accountScope,
    };
  }

  function commit(command: BoardCommand, options: CommitPathOptions): CommitResult {
    const context = contextOf(options);
    if (context.actorId !== context.liveActorId) return { ok: false, reason: 'board-mutation-account-changed' };
    if (context.boardId !== context.renderBoardId) return { ok: false, reason: 'board-mutation-board-changed' };
    return commitBoardMutation({ boardId: context.boardId, accountUserId: context.actorId, commands: [command] });
  }

  const patchOf = ({ nodeId, set, remove }: NodeUpdate): RecordPatch => ({
    id: nodeId,
    ...(set && { set }),
    ...(remove && { remove }),
  });
  const commandId = () => crypto.randomUUID();

  return {
    commitNodeUpdates: ({ updates, ...options }: CommitPathOptions & { updates: readonly NodeUpdate[] }) =>
      commit({ commandId: commandId(), type: 'nodes.patch', patches: updates.map(patchOf) }, options),

    commitNodeResizes({
      updates,
      resizes,
      ...options
    }: CommitPathOptions & { updates: readonly NodeUpdate[]; resizes: readonly NodeResize[] }) {
      const sizes = resizes.map(({ nodeId, width, height }) => ({ id: nodeId, set: { style: { width, height } } }));
      return commit(
        { commandId: commandId(), type: 'nodes.patch', patches: [...updates.map(patchOf), ...sizes] },
        options,
      );
    },

    commitNodeRemoval: ({ nodeIds, ...options }: CommitPathOptions & { nodeIds: readonly string[] }) =>
      commit({ commandId: commandId(), type: 'nodes.remove', ids: nodeIds }, options),
  };
}
