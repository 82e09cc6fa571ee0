/** Validates what windows send. Each field has its own error code; the first invalid field decides. */
import { z } from 'zod';
import type { Page } from '../../../../desktop/contract.ts';
import { boundedId, presenceShapes } from '../../../../shared/board/collaboration/presence/presenceShapes.ts';
import { isCanvasIdOfBoard } from '../../../../shared/board/rows/boardCanvasIds.ts';
import type {
  CollaborationAwarenessInput,
  CollaborationConnectInput,
  CollaborationIdentity,
  CollaborationUpdateInput,
} from '../../../../shared/channels/boardCollaboration.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { anyCaseUuid } from '../../../../shared/records/shapes.ts';

export const MAX_COLLABORATION_UPDATE_BYTES = 16 * 1024 * 1024;
const MAX_SESSION_KEY_LENGTH = 512;
const MAX_TOKEN_BYTES = 16_384;

export const protocolError = (code: string) => codedError(code);

const presence = z.object(presenceShapes);
const sessionKeyText = z
  .string()
  .min(1)
  .max(MAX_SESSION_KEY_LENGTH)
  .refine((key) => key.trim() === key);
const updateBytes = z
  .instanceof(Uint8Array)
  .refine(({ length }) => length > 0 && length <= MAX_COLLABORATION_UPDATE_BYTES)
  .transform((bytes) => new Uint8Array(bytes));

export function normalizeConnectionIdentity(input: unknown): CollaborationIdentity {
  const { expectedUserId, boardId, connectionId } = recordOf(input);
  return {
    expectedUserId: read(anyCaseUuid, expectedUserId, 'board_collaboration_expected_user_invalid'),
    boardId: read(boundedId, boardId, 'board_collaboration_board_id_invalid'),
    connectionId: read(anyCaseUuid, connectionId, 'board_collaboration_connection_id_invalid'),
  };
}

export function normalizeConnectInput(input: unknown): CollaborationConnectInput {
  const { expectedUserId, canvasId = null, connectionId, sessionKey, initialState = null, ...rest } = recordOf(input);
  const boardId = read(boundedId, rest.boardId, 'board_collaboration_board_id_invalid');
  const canvas = z.custom<string>((id) => isCanvasIdOfBoard(boardId, id)).nullable();
  return {
    boardId,
    expectedUserId: read(anyCaseUuid, expectedUserId, 'board_collaboration_expected_user_invalid'),
    canvasId: read(canvas, canvasId, 'board_collaboration_canvas_id_invalid'),
    connectionId: read(anyCaseUuid, connectionId, 'board_collaboration_connection_id_invalid'),
    sessionKey: read(sessionKeyText, sessionKey, 'board_collaboration_session_key_invalid'),
    initialState: read(updateBytes.nullable(), initialState, 'board_collaboration_initial_state_invalid'),
  };
}

export function normalizeUpdateInput(input: unknown): CollaborationUpdateInput {
  const identity = normalizeConnectionIdentity(input);
  return { ...identity, update: read(updateBytes, recordOf(input).update, 'board_collaboration_update_invalid') };
}

export function normalizeAwarenessInput(input: unknown): CollaborationAwarenessInput {
  const identity = normalizeConnectionIdentity(input);
  const { drag, editingNodeId, ...shown } = read(presence, input, 'board_collaboration_awareness_invalid');
  return { ...identity, ...shown, ...(drag && { drag }), ...(editingNodeId && { editingNodeId }) };
}

export function normalizeAccessToken(value: unknown): string {
  const token = typeof value === 'string' && value.trim() === value ? value : '';
  if (!token || Buffer.byteLength(token) > MAX_TOKEN_BYTES) throw protocolError('board_collaboration_auth_unavailable');
  return token;
}

/** The part of a page that this service uses. */
export type Sender = Pick<Page, 'id' | 'destroyed' | 'send' | 'once'>;

export function normalizeSender(sender: Sender | null | undefined): Sender {
  if (!sender || !Number.isSafeInteger(sender.id) || sender.id < 1) {
    throw protocolError('board_collaboration_sender_invalid');
  }
  return sender;
}

function read<Schema extends z.ZodType>(schema: Schema, value: unknown, code: string): z.output<Schema> {
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw protocolError(code);
  return parsed.data;
}
