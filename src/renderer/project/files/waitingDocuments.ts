/**
 * Remembers which files were dropped on boards and did not get there yet, so that the next window goes on with them. The
 * files themselves stay where the user has them.
 */
import { z } from 'zod';
import { listOf } from '../../../shared/records/looseValues.ts';
import { type Memory, recall, remember } from '../../bridge/remembered.ts';

export type WaitingDocument = z.output<typeof waitingDocument>;

export interface WaitingDocuments {
  of(canvasId: string): WaitingDocument[];
  note(document: WaitingDocument): void;
  forget(nodeId: string): void;
}

const KEY = 'tarvexbrd.waiting-documents';
const MOST = 256;

const waitingDocument = z.strictObject({
  userId: z.string(),
  canvasId: z.string(),
  nodeId: z.string(),
  /** Names the upload on the server: the same again goes on with it. */
  operationKey: z.string(),
  filePath: z.string(),
  fileName: z.string(),
  sizeBytes: z.number(),
  x: z.number(),
  y: z.number(),
});

export function createWaitingDocuments(userId: string, memory?: Memory): WaitingDocuments {
  const read = () => listOf(recall(KEY, memory)).flatMap((entry) => waitingDocument.safeParse(entry).data ?? []);
  const write = (documents: readonly WaitingDocument[]) => remember(KEY, documents.slice(-MOST), memory);
  return {
    of: (canvasId) => read().filter((document) => document.userId === userId && document.canvasId === canvasId),
    note: (document) => write([...read().filter(({ nodeId }) => nodeId !== document.nodeId), document]),
    forget: (nodeId) => write(read().filter((document) => document.nodeId !== nodeId)),
  };
}
