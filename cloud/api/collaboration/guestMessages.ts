/**
 * Filters the messages from and to guests. The document of a board also contains the planning of the whole project,
 * which guests must not read, so it is removed from every message to them.
 */
import type { WebSocketLike } from '@hocuspocus/server';
import * as decoding from 'lib0/decoding';
import * as encoding from 'lib0/encoding';
import type { WebSocket } from 'ws';
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';

/**
 * Message types of the collaboration protocol that guests need. Other types could send messages to the windows of
 * members.
 */
const MESSAGES = {
  sync: 0,
  awareness: 1,
  authentication: 2,
  queryAwareness: 3,
  syncReply: 4,
  close: 7,
  ping: 9,
  pong: 10,
};
const ALLOWED: ReadonlySet<number> = new Set(Object.values(MESSAGES));
const SYNC_STATE_VECTOR = 0;

export function mayGuestSend(message: Uint8Array): boolean {
  try {
    const decoder = decoding.createDecoder(message);
    decoding.readVarString(decoder);
    return ALLOWED.has(decoding.readVarUint(decoder));
  } catch {
    return false; // The message is incomplete.
  }
}

type FindDocument = (name: string) => Y.Doc | undefined;

export function socketForGuest(socket: WebSocket, findDocument: FindDocument): WebSocketLike {
  return {
    get readyState() {
      return socket.readyState;
    },
    send(message) {
      if (!(message instanceof Uint8Array)) throw new Error('The protocol has binary messages only.');
      socket.send(messageForGuest(message, findDocument));
    },
    close: (code, reason) => socket.close(code, reason),
  };
}

function messageForGuest(message: Uint8Array, findDocument: FindDocument): Uint8Array {
  const decoder = decoding.createDecoder(message);
  const address = decoding.readVarString(decoder);
  const type = decoding.readVarUint(decoder);
  if (type !== MESSAGES.sync && type !== MESSAGES.syncReply) return message;
  const step = decoding.readVarUint(decoder);
  if (step === SYNC_STATE_VECTOR) return message;
  const update = decoding.readVarUint8Array(decoder);
  const document = findDocument(address.split('\0')[0] ?? '');
  if (!document) throw new Error('A board that is not open was sent.');
  const allowed = withoutPlanning(document, update);
  if (allowed === update) return message;
  const encoder = encoding.createEncoder();
  encoding.writeVarString(encoder, address);
  encoding.writeVarUint(encoder, type);
  encoding.writeVarUint(encoder, step);
  encoding.writeVarUint8Array(encoder, allowed);
  return encoding.toUint8Array(encoder);
}

/**
 * Removes the planning values from an update that `document` has already applied. The items themselves must stay:
 * otherwise the guest's copy would treat them as deleted, and delete the planning for everybody after a reconnect.
 */
export function withoutPlanning(document: Y.Doc, update: Uint8Array): Uint8Array {
  const { planning } = documentTypes(document);
  if (!planning._map.size) return update;
  const { structs, ds } = Y.decodeUpdate(update);
  const isHidden = (struct: (typeof structs)[number]): struct is Y.Item =>
    struct instanceof Y.Item && parentOf(document, struct.id) === planning;
  if (!structs.some(isHidden)) return update;

  const encoder = new Y.UpdateEncoderV1();
  const { restEncoder } = encoder;
  const byClient = Map.groupBy(structs, ({ id }) => id.client);
  encoding.writeVarUint(restEncoder, byClient.size);
  for (const [client, own] of byClient) {
    encoding.writeVarUint(restEncoder, own.length);
    encoder.writeClient(client);
    encoding.writeVarUint(restEncoder, own[0]?.id.clock ?? 0);
    for (const struct of own) {
      if (isHidden(struct) && !struct.deleted) struct.content = new Y.ContentAny(Array(struct.length).fill(null));
      struct.write(encoder, 0);
    }
  }
  encoding.writeVarUint(restEncoder, ds.clients.size);
  for (const [client, deletions] of ds.clients) {
    encoder.resetDsCurVal();
    encoding.writeVarUint(restEncoder, client);
    encoding.writeVarUint(restEncoder, deletions.length);
    for (const { clock, len } of deletions) {
      encoder.writeDsClock(clock);
      encoder.writeDsLen(len);
    }
  }
  return encoder.toUint8Array();
}

/** Reads the parent from the document, because updates contain it only for some items. */
function parentOf(document: Y.Doc, id: Y.ID): unknown {
  const item: unknown = Y.getItem(document.store, id);
  return item instanceof Y.Item ? item.parent : null;
}
