/** Applies updates to the connection's document after validation, and forwards them to the server and the window. */
import * as Y from 'yjs';
import { encodeBoardCollaborationDocument } from '../../../../../shared/board/collaboration/boardCollaborationDocumentContract.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, ORIGINS } from '../connectionRecord.ts';

/**
 * Throws if the update makes the document invalid. Concurrent edits that are valid on their own, but not together, are
 * repaired instead. Returns false if the document already contained the update.
 */
export function applyValidatedUpdate(record: ConnectionRecord, update: Uint8Array, origin: object | null): boolean {
  const { doc, boardId, documentId: expectedDocumentId } = record;
  const { changed, repair } = record.trial.check(update, { boardId, expectedDocumentId });
  if (!changed) return false;
  Y.applyUpdate(doc, update, origin);
  if (repair) Y.applyUpdate(doc, repair, ORIGINS.repair);
  return true;
}

export function assertAndEncode(record: ConnectionRecord): { documentId: string; state: Uint8Array } {
  const { doc, boardId, documentId: expectedDocumentId } = record;
  const { contract, stateBytes } = encodeBoardCollaborationDocument(doc, { boardId, expectedDocumentId });
  record.documentId = contract.documentId;
  return { documentId: contract.documentId, state: stateBytes };
}

/** Sends each change to the server and to the window, except to the one that it came from. */
export function relayChanges(record: ConnectionRecord, parts: ConnectionParts): void {
  record.doc.on('update', (update: Uint8Array, origin: unknown) => {
    const isFromServer = origin !== null && origin === record.providerRemoteOrigin;
    if (record.providerDoc && !isFromServer) Y.applyUpdate(record.providerDoc, update, ORIGINS.mirror);
    if (isFromServer && record.ready) {
      if (!parts.isAccountContextCurrent(record, { token: false })) {
        parts.closeForContextChange(record);
        return;
      }
      if (!parts.isAccountContextCurrent(record)) {
        void parts.reconnectWithCurrentToken(record);
        return;
      }
    }
    const mustSendToWindow = isFromServer || origin === ORIGINS.planning || origin === ORIGINS.repair;
    if (mustSendToWindow && record.ready && record.transportReady) {
      parts.sendEvent(record, { type: 'document-update', update });
    }
  });
}
