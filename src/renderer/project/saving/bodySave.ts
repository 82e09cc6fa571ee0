/** Sends the content of a board to its row once, and classifies the result for the retry logic. */

import { BOARD_SNAPSHOT_SCHEMA_VERSION } from '../../../shared/board/content/boardSnapshotSchema.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import type { BoardDataClient } from '../../../shared/board/saving/boardDataClient.ts';
import { BOARD_CANVAS_NOT_FOUND, saveBoardRowWithCas } from '../../../shared/board/saving/boardSaveCas.ts';
import type { BoardWriteError } from '../../../shared/board/saving/boardWriteError.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, FolderId, ProjectId } from '../../../shared/ids.ts';
import { isFlagOn } from '../../bridge/index.ts';

export interface BodyPlace {
  userId: string;
  /** The folder of the row. */
  projectId: FolderId;
  boardId: ProjectId;
  canvasId: BoardId;
}

export type SaveOutcome =
  | { kind: 'saved'; revision: number; updatedAt: string }
  /** The row has a newer revision. Read it to find out whether its content has changed. */
  | { kind: 'stale'; serverRevision: number | null }
  | { kind: 'moved'; projectId: FolderId }
  /** The row, or this board of it, is deleted. */
  | { kind: 'gone'; code: string }
  /** No response, so the server may or may not have saved it. */
  | { kind: 'unreachable' }
  /** The board is being converted to a shared document. */
  | { kind: 'blocked' }
  | { kind: 'refused'; code: string };

const GONE = ['board_tombstoned', 'board_not_found', BOARD_CANVAS_NOT_FOUND];
const BODY_WRITE_BLOCKED = 'board_collaboration_snapshot_body_write_blocked';
/** Temporary errors of the database and its gateway: connection, resources, rollback, operator, internal, token. */
const PASSING_STATES = /^(08|40|53|57|58|XX|PGRST0|PGRST3)/;

export async function saveBody(
  client: BoardDataClient,
  place: BodyPlace,
  body: { content: BoardContent; revision: number; lifecycleVersion: number | null },
): Promise<SaveOutcome> {
  const { content, revision, lifecycleVersion } = body;
  try {
    const receipt = await saveBoardRowWithCas(client, {
      ...place,
      expectedRevision: revision,
      expectedLifecycleVersion: lifecycleVersion,
      lifecycleFenceEnabled: isFlagOn('PERSONAL_BOARD_TRASH_UI_ENABLED'),
      // The name, star and thumbnail are saved separately.
      row: {
        canvas_id: place.canvasId,
        node_count: content.nodes.length,
        nodes_json: content.nodes,
        edges_json: content.edges,
        draw_strokes_map_json: content.drawStrokesMap,
        flow_strokes_json: content.flowStrokes,
        global_references_json: content.globalReferences,
        object_analysis_json: content.objectAnalysis,
        planning_json: content.planning,
        schema_version: BOARD_SNAPSHOT_SCHEMA_VERSION,
      },
    });
    return { kind: 'saved', revision: receipt.revision, updatedAt: receipt.updated_at };
  } catch (error) {
    return outcomeOf(error);
  }
}

function outcomeOf(error: unknown): SaveOutcome {
  const code = codeOf(error);
  const { serverRevision, currentProjectId } = error as Partial<BoardWriteError>;
  if (code === 'board_save_stale') {
    return { kind: 'stale', serverRevision: normalizeBoardRevision(serverRevision) };
  }
  if (code === 'board_scope_mismatch' && currentProjectId) return { kind: 'moved', projectId: currentProjectId };
  if (code && GONE.includes(code)) return { kind: 'gone', code };
  if (messageOf(error) === BODY_WRITE_BLOCKED) return { kind: 'blocked' };
  if (!code || code === 'board_save_unconfirmed' || PASSING_STATES.test(code)) return { kind: 'unreachable' };
  // Errors that a database procedure raises have their code in the message.
  return { kind: 'refused', code: code === 'P0001' ? messageOf(error) : code };
}
