/**
 * Remembers unfinished document uploads of a board, so that the next window continues them, also after a crash. The main
 * process keeps copies of the files.
 */

import { z } from 'zod';
import type { BoardId } from '../../../shared/ids.ts';
import { listOf } from '../../../shared/records/looseValues.ts';
import { listDrafts } from '../../platform/drafts/draftDatabase.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';

export type WaitingDocument = z.output<typeof waitingDocument>;

export interface WaitingDocuments {
  all(): Promise<readonly WaitingDocument[]>;
  note(document: WaitingDocument): void;
  forget(nodeId: string): void;
}

const waitingDocument = z.strictObject({
  nodeId: z.string(),
  /** Identifies the upload on the server. Repeating it continues the same upload. */
  operationKey: z.string(),
  filePath: z.string(),
  fileName: z.string(),
  sizeBytes: z.number(),
  x: z.number(),
  y: z.number(),
});

const KIND = 'waiting-documents';

/** Returns whether any board of the account has unfinished uploads of documents. */
export async function hasWaitingDocuments(userId: string): Promise<boolean> {
  return (await listDrafts(userId)).some(([, kind]) => kind === KIND);
}

export function createWaitingDocuments(canvasId: BoardId, drafts = createDrafts(KIND)): WaitingDocuments {
  const draft = drafts.of(canvasId);
  /** Runs the changes one after the other, so that none is based on an outdated list. */
  let documents: Promise<readonly WaitingDocument[]> = draft
    .read()
    .then((stored) => listOf(stored).flatMap((entry) => waitingDocument.safeParse(entry).data ?? []));

  function change(edit: (list: readonly WaitingDocument[]) => readonly WaitingDocument[]): void {
    documents = documents.then(async (list) => {
      const next = edit(list);
      if (next.length > 0) await draft.write(next);
      else if (list.length > 0) await draft.remove();
      return next;
    });
  }

  return {
    all: () => documents,
    note: (document) => change((list) => [...list, document]),
    forget: (nodeId) => change((list) => list.filter((document) => document.nodeId !== nodeId)),
  };
}
