/** Parses the messages that the collaboration server sends in addition to the document. */

import { z } from 'zod';
import type { BoardCanvasEntry } from '../../../../../shared/board/records.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { parsedJson } from '../../../../../shared/records/looseValues.ts';
import { instant } from '../../../../../shared/records/shapes.ts';
import { protocolError } from '../inputs.ts';

const MAX_STATELESS_RECEIPT_BYTES = 4_096;
const MAX_CANVAS_LIST_NOTICE_BYTES = 64 * 1024;
const MAX_CANVAS_LIST_ENTRIES = 100;
const MAX_CANVAS_LIST_TEXT_LENGTH = 200;
const CANVAS_LIST_TYPE = 'board-canvases-changed';
const REFUSAL_TYPE = 'board-collaboration-save-refused';

const filledText = z.string().min(1);

const durableReceipt = z.object({
  type: z.literal('board-collaboration-durable-receipt'),
  version: z.literal(1),
  boardId: filledText,
  documentId: z
    .string()
    .toLowerCase()
    .regex(/^board_collab_[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/),
  connectionId: filledText,
  serverConnectionId: filledText,
  /** A whole number without an upper limit, therefore text. */
  serverStateRevision: z.string().regex(/^(0|[1-9]\d*)$/),
  boardRevision: z.int().min(0),
  serverUpdatedAt: instant,
  boardUpdatedAt: instant,
  snapshotStatus: z.enum(['already_materialized', 'materialized', 'materialized_reference_pending']),
});

const saveRefusal = z.object({
  type: z.literal(REFUSAL_TYPE),
  version: z.literal(1),
  boardId: filledText,
  connectionId: filledText,
  reason: z.enum(['owner-storage-full']),
});

const canvasList = z.object({
  type: z.literal(CANVAS_LIST_TYPE),
  version: z.literal(1),
  boardId: filledText,
  connectionId: filledText,
  canvases: z
    .array(
      z.object({
        id: filledText.max(MAX_CANVAS_LIST_TEXT_LENGTH),
        name: z.string().max(MAX_CANVAS_LIST_TEXT_LENGTH),
        position: z.int(),
        backupOfCanvasId: filledText.nullable(),
      }),
    )
    .min(1)
    .max(MAX_CANVAS_LIST_ENTRIES),
});

export type BoardCollaborationDurableReceipt = z.output<typeof durableReceipt>;

export type ServerNotice =
  | { kind: 'receipt'; receipt: BoardCollaborationDurableReceipt }
  | { kind: 'save-refused'; reason: string }
  | { kind: 'canvases'; canvases: readonly BoardCanvasEntry[] }
  /** Invalid, or meant for another connection. */
  | { kind: 'ignored' };

interface Addressee {
  boardId: ProjectId;
  connectionId: string;
}

/** Throws if the message is none of the three known types. */
export function readServerNotice(payload: string, addressee: Addressee): ServerNotice {
  const size = Buffer.byteLength(payload);
  const notice = parsedJson(payload);
  const type = (notice as { type?: unknown } | null | undefined)?.type;
  if (size <= MAX_STATELESS_RECEIPT_BYTES && type === REFUSAL_TYPE) {
    const refusal = saveRefusal.safeParse(notice);
    return isFor(refusal.data, addressee) ? { kind: 'save-refused', reason: refusal.data.reason } : { kind: 'ignored' };
  }
  if (payload.includes(CANVAS_LIST_TYPE)) {
    if (size > MAX_CANVAS_LIST_NOTICE_BYTES) return { kind: 'ignored' };
    if (type === CANVAS_LIST_TYPE) {
      const list = canvasList.safeParse(notice);
      return isFor(list.data, addressee) ? { kind: 'canvases', canvases: list.data.canvases } : { kind: 'ignored' };
    }
  }
  const receipt = durableReceipt.safeParse(notice);
  if (size > MAX_STATELESS_RECEIPT_BYTES || !receipt.success) {
    throw protocolError('board_collaboration_durable_receipt_invalid');
  }
  return { kind: 'receipt', receipt: receipt.data };
}

function isFor<Notice extends Addressee>(notice: Notice | undefined, addressee: Addressee): notice is Notice {
  return notice?.boardId === addressee.boardId && notice.connectionId === addressee.connectionId;
}
