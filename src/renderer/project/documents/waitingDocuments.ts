/**
 * Remembers which files were dropped on boards and did not get there yet, so that the next window goes on with them. The
 * files themselves stay where the user has them.
 */
import { z } from 'zod';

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

export function createWaitingDocuments(
  userId: string,
  storage: () => Pick<Storage, 'getItem' | 'setItem'> = () => localStorage,
): WaitingDocuments {
  function read(): WaitingDocument[] {
    try {
      const stored = z.array(z.unknown()).parse(JSON.parse(storage().getItem(KEY) ?? '[]'));
      return stored.flatMap((entry) => waitingDocument.safeParse(entry).data ?? []);
    } catch {
      return []; // The user still has the files.
    }
  }
  function write(documents: readonly WaitingDocument[]): void {
    try {
      storage().setItem(KEY, JSON.stringify(documents.slice(-MOST)));
    } catch {
      // As above.
    }
  }
  return {
    of: (canvasId) => read().filter((document) => document.userId === userId && document.canvasId === canvasId),
    note: (document) => write([...read().filter(({ nodeId }) => nodeId !== document.nodeId), document]),
    forget: (nodeId) => write(read().filter((document) => document.nodeId !== nodeId)),
  };
}
