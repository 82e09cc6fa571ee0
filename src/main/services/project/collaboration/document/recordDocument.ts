/** The document of a record: what goes in is checked, and every change is passed on to where it is not known yet. */
import * as Y from 'yjs';
import { encodeBoardCollaborationDocument } from '../../../../../shared/board/collaboration/boardCollaborationDocumentContract.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, ORIGINS } from '../connectionRecord.ts';

/**
 * Throws the code of the contract for an update that breaks the document. What only the meeting of several people's
 * edits has broken is mended. Answers whether there was anything new.
 */
export function applyChecked(record: ConnectionRecord, update: Uint8Array, origin: object | null): boolean {
  const { doc, boardId, documentId: expectedDocumentId } = record;
  const { changed, repair } = record.trial.check(update, { boardId, expectedDocumentId });
  if (!changed) return false;
  Y.applyUpdate(doc, update, origin);
  if (repair) Y.applyUpdate(doc, repair, ORIGINS.mending);
  return true;
}

export function assertAndEncode(record: ConnectionRecord): { documentId: string; state: Uint8Array } {
  const { doc, boardId, documentId: expectedDocumentId } = record;
  const { contract, stateBytes } = encodeBoardCollaborationDocument(doc, { boardId, expectedDocumentId });
  record.documentId = contract.documentId;
  return { documentId: contract.documentId, state: stateBytes };
}

/** To the server goes what did not come from there, to the window what it did not write itself. */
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
    const isNewsForWindow = isFromServer || origin === ORIGINS.planning || origin === ORIGINS.mending;
    if (isNewsForWindow && record.ready && record.transportReady) {
      parts.sendEvent(record, { type: 'document-update', update });
    }
  });
}
