/**
 * The collaboration server. It keeps one shared document for each open board, validates every edit, repairs conflicts
 * between simultaneous edits, and tells clients what has been stored. Each edit is written to a log in the database
 * before it is acknowledged or sent to others.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { setTimeout } from 'node:timers/promises';
import { type Connection, type Document, Hocuspocus } from '@hocuspocus/server';
import { type WebSocket, WebSocketServer } from 'ws';
import * as Y from 'yjs';
import { createKeyedQueue } from '../../../src/shared/async/keyedQueue.ts';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { readBoardDocument } from '../../../src/shared/board/collaboration/documentReading.ts';
import {
  createDocumentTrial,
  type DocumentTrial,
  readCardDocuments,
} from '../../../src/shared/board/collaboration/documentTrial.ts';
import { isUuid } from '../../../src/shared/records/shapes.ts';
import type { Cloud } from '../../contract.ts';
import { headersOf } from '../../http/request.ts';
import { type CardState, readCardState } from './cardTitles.ts';
import { type FilesOfNodes, filesOf, withFiles, withoutForeignNodes } from './guestEdits.ts';
import { mayGuestSend, socketForGuest } from './guestMessages.ts';
import { loadablePicturesIn, showsPicture } from './guestPictures.ts';
import { createGuestSeats, isGuestsOwnState, type SeatedGuest } from './guestSeats.ts';
import { keepPlaceholders } from './placeholders.ts';
import {
  type Access,
  CLOSE_REASONS,
  type CloseReason,
  closeReasonOf,
  documentNameOf,
  type Place,
  parseDocumentName,
  readAccess,
} from './places.ts';
import {
  findUnflushedDocuments,
  hasPlainContent,
  logUpdate,
  picturesIn,
  picturesInFields,
  readDocument,
  readReceipt,
  readState,
  type StateReceipt,
  seedDocuments,
  storeDocument,
} from './storedDocuments.ts';
import { createStoreThrottle } from './storeThrottle.ts';

const MAX_PRESENCE_BYTES = 4_096;
/** Interval for checking access rights and lists of boards, which change in the database. */
const REVIEW_INTERVAL_MS = 2_000;
/** A board is stored when people pause, then not again for a while (see `storeThrottle.ts`). */
const [PAUSE_MS, STORE_WITHIN_MS] = [400, 5_000];
const EMPTY_STATE_BYTES = 2;
const LEAVE_WITHIN_MS = 10_000;
/** How long guests can undo their deletions. Members may use a removed document for internal notes. */
const GUEST_UNDO_MS = 30 * 60_000;

/** The connection of one window to one document. */
interface Seat {
  socket: WebSocket;
  /** Null for guests. */
  userId: string | null;
  /** The access token of the person. Null for guests. */
  token: string | null;
  /** "expected" until the ticket has been checked. */
  guest: SeatedGuest | 'expected' | null;
  place: Place;
  /** Id that the window chose for the connection. It arrives with the first presence message. */
  sessionId: string | null;
  /** The Yjs client id of the window's presence. It arrives with the first presence message. */
  presenceId: number | null;
  /**
   * The list of boards that was sent last over this connection, as JSON. Empty at first, so that each new connection gets the
   * list: hidden boards disconnect, and miss its changes until they connect again.
   */
  canvases: string;
  /** The title of the board that was sent last to the guest. */
  title: string;
  /**
   * The versions of the documents whose previews the guest has. Empty at first, so that a guest who was offline loads all
   * previews again.
   */
  previews: ReadonlyMap<string, string>;
}

/** The ids of all pictures that a document has contained since it was opened. */
type BoardPictures = Omit<FilesOfNodes, 'documents'>;

/** A person who is connected to a project. */
export interface Presence {
  userId: string;
  sessionId: string;
}

export type Rooms = ReturnType<typeof openRooms>;

export function openRooms(cloud: Cloud) {
  const { database } = cloud;
  const sockets = new WebSocketServer({ noServer: true });
  const guests = createGuestSeats(cloud);
  const receipts = new Map<string, StateReceipt>();
  const trials = new WeakMap<Document, DocumentTrial>();
  const pictures = new WeakMap<Document, BoardPictures>();
  /** The documents of the cards on each open board. Guests must not add cards of other documents, because they see previews. */
  const cardDocumentsOf = new WeakMap<Document, Set<string>>();
  /**
   * What guests have removed lately, by the name of the document, so that they can undo it. This must also work after a short
   * interruption, although the server closes the document when the last person leaves.
   */
  const removedByGuests = new Map<string, { files: FilesOfNodes; until: number }>();
  /** Shared documents with image documents that their rows don't show yet. */
  const withNewImageDocuments = new Set<string>();
  /** One queue per document. Storing a document empties its log, so no edit may be processed at the same time. */
  const documentQueue = createKeyedQueue();
  /** One queue per project. It prevents new connections while everybody is being disconnected. */
  const projectQueue = createKeyedQueue();
  const storeThrottle = createStoreThrottle(storeNamed);
  /** The projects to which each connection was admitted, including those whose documents are still loading. */
  const admittedTo = new Map<WebSocket, Set<string>>();

  const server = new Hocuspocus<Seat>({
    quiet: true,
    debounce: PAUSE_MS,
    maxDebounce: STORE_WITHIN_MS,

    async onAuthenticate({ token, documentName, connectionConfig, context }) {
      if (context.guest) return admitGuest(context, token, documentName, connectionConfig);
      const user = await cloud.verifyToken(token);
      const place = parseDocumentName(documentName);
      // An expired token doesn't mean that access was lost. The program reconnects with a new token.
      if (!user) throw refusal();
      if (!place) throw refusal('collaboration-update-required');
      const access = await projectQueue.run(place.boardId, () => {
        admittedTo.get(context.socket)?.add(place.boardId);
        return readAccess(database, place.boardId, user.id);
      });
      const closeReason = closeReasonOf(access, place);
      if (!access || closeReason)
        throw refusal(
          closeReason === CLOSE_REASONS.accessChanged ? 'collaboration-access-denied' : closeReason?.reason,
        );
      connectionConfig.readOnly = access.role === 'viewer';
      return { userId: user.id, token, place };
    },

    async onLoadDocument({ documentName }) {
      const place = parseDocumentName(documentName);
      if (!place) return;
      // The server may have stopped before it stored the logged edits.
      await store(place).catch(reportUnstored);
      return documentQueue.run(documentName, async () => {
        await seedMissingDocument(place);
        const receipt = await readReceipt(database, place);
        if (receipt) receipts.set(documentName, receipt);
        return (await readState(database, place)) ?? undefined;
      });
    },

    async beforeSync({ type, payload, document, connection }) {
      const isChange = type !== 0 && !connection.readOnly && payload.length > EMPTY_STATE_BYTES;
      if (isChange) await documentQueue.run(document.name, () => applyEdit(document, connection, payload));
    },

    async beforeHandleAwareness({ states, removedClients, document, connection }) {
      if (!connection) return;
      const context = connection.context as Seat;
      for (const id of removedClients) if (id !== context.presenceId) removedClients.delete(id);
      const [[presenceId, state] = [], ...more] = states;
      if (!state || presenceId === undefined) return;
      const isOwnState = isSeated(context.guest)
        ? isGuestsOwnState(context.guest, state)
        : state.actorUserId === context.userId;
      const isOwn = !more.length && isOwnState && isUuid(state.sessionId);
      if (!isOwn || Buffer.byteLength(JSON.stringify(state)) > MAX_PRESENCE_BYTES) {
        states.clear();
        end(context.socket, CLOSE_REASONS.protocolInvalid);
        return;
      }
      const isNew = !context.sessionId;
      if (isNew && !claimSession(document, context, state.sessionId)) {
        states.clear();
        return;
      }
      if (!claimPresence(document, context, presenceId)) states.clear();
      if (!isNew) return;
      sendReceipt(document.name, connection, 'already_materialized');
      // Prepare the validation now, because it would delay the first edit.
      if (!connection.readOnly) setImmediate(() => trialOf(document).prepare());
    },

    async onStoreDocument({ documentName, document }) {
      const isUsed = document.getConnectionsCount() > 0;
      if (!isUsed || !storeThrottle.postpone(documentName)) await storeNamed(documentName);
    },

    beforeUnloadDocument: ({ documentName }) => storeNamed(documentName),

    async afterUnloadDocument({ documentName }) {
      receipts.delete(documentName);
      storeThrottle.end(documentName);
    },
  });

  /** A board that was added to a shared project has no document yet. */
  async function seedMissingDocument(place: Place): Promise<void> {
    if (await readReceipt(database, place)) return;
    await database.transaction((open) => seedDocuments(open, place.boardId));
  }

  async function admitGuest({ socket }: Seat, ticket: string, documentName: string, connection: { readOnly: boolean }) {
    const place = parseDocumentName(documentName);
    if (!place) throw refusal('collaboration-access-denied');
    const guest = await projectQueue.run(place.boardId, () => {
      admittedTo.get(socket)?.add(place.boardId);
      return guests.admit(socket, ticket, place);
    });
    if ('code' in guest) throw refusal(guest.reason);
    connection.readOnly = guest.kind === 'view';
    return { guest, place };
  }

  /**
   * Validates an edit, logs it and applies it. If a step fails, the edit is not acknowledged and the connection is
   * closed.
   */
  async function applyEdit(document: Document, connection: Connection, update: Uint8Array): Promise<void> {
    const { place, socket, userId, guest } = connection.context as Seat;
    const trial = trialOf(document);
    let closeReason: CloseReason = CLOSE_REASONS.protocolInvalid;
    try {
      const removed = filesRemovedByGuests(document.name);
      const shownDocuments =
        cardDocumentsOf.get(document) ?? new Set(readCardDocuments(documentTypes(document)).keys());
      cardDocumentsOf.set(document, shownDocuments);
      const allowedDocuments = removed ? shownDocuments.union(removed.documents) : shownDocuments;
      const check = (edit: Uint8Array) => {
        const outcome = trial.check(edit, { boardId: place.boardId });
        if (!outcome.changed) return null;
        const named = picturesIn(edit);
        const known = named.size ? picturesOf(document) : { named, shown: named, loadable: named };
        const shown = named.size ? named.intersection(picturesInFields(outcome.content)) : named;
        const loadable = named.size ? named.intersection(loadablePicturesIn(outcome.content)) : named;
        // Guests must not add pictures. A guest who knows the id of a picture could otherwise read it through the board.
        // The same applies to documents, because guests see their previews.
        const addsDocument = outcome.cardDocuments.some((id) => !allowedDocuments.has(id));
        const addsPicture =
          !named.isSubsetOf(known.named) || !shown.isSubsetOf(known.shown) || !loadable.isSubsetOf(known.loadable);
        const isAllowed = !guest || !(outcome.changesPlanning || addsDocument || addsPicture);
        return { ...outcome, edit, named, known, shown, loadable, isAllowed };
      };
      let checked = check(update);
      if (!checked) return;
      if (!hasPlainContent(update)) throw new Error('The edit contains values that no program writes.');
      if (!checked.isAllowed) {
        trial.forget();
        checked = check(
          withoutForeignNodes(document, update, { documents: allowedDocuments, ...picturesOf(document) }),
        );
        if (!checked?.isAllowed) throw new Error('A guest may not change this.');
      }
      const { edit, repair, imageDocuments, cardDocuments, removedNodeIds, named, known, shown, loadable } = checked;
      closeReason = CLOSE_REASONS.reconnect;
      const merged = repair ? Y.mergeUpdates([edit, repair]) : edit;
      const deletion = { place, userId, update: merged, removedNodeIds };
      const repaired = await keepPlaceholders(database, document, deletion);
      // Updates may also write pictures that are already on the board. Only new ones were added by this user.
      const newPictures = [...shown.difference(known.shown)];
      const newPictureIds = [...named.difference(known.named)];
      if (imageDocuments.length) withNewImageDocuments.add(document.name);
      await logUpdate(database, place, { update: repaired, userId, newPictures, newPictureIds, imageDocuments });
      // Store the board soon: project lists show its pictures, and the row defines which pictures and documents people can
      // open.
      if (newPictures.length || imageDocuments.length) storeThrottle.end(document.name);
      if (guest && removedNodeIds.length) {
        const { records } = documentTypes(document).collections.nodes;
        const files = filesOf(removedNodeIds.map((id) => records.get(id)));
        const until = cloud.now() + GUEST_UNDO_MS;
        removedByGuests.set(document.name, { files: removed ? withFiles(removed, files) : files, until });
      }
      Y.applyUpdate(document, repaired, { source: 'connection', connection });
      if (removedNodeIds.length) {
        const remaining = readCardDocuments(documentTypes(document));
        for (const id of [...shownDocuments].filter((before) => !remaining.has(before))) {
          shownDocuments.delete(id);
          // The document may be internal from now on.
          if (!guest) removed?.documents.delete(id);
        }
      }
      for (const id of named) known.named.add(id);
      for (const id of shown) known.shown.add(id);
      for (const id of loadable) known.loadable.add(id);
      for (const id of cardDocuments) shownDocuments.add(id);
    } catch (error) {
      console.warn('[cloud] A change of a shared board was not taken:', error);
      trial.forget();
      end(socket, closeReason);
      throw refusal(closeReason.reason);
    }
  }

  function filesRemovedByGuests(documentName: string): FilesOfNodes | null {
    const removed = removedByGuests.get(documentName);
    if (removed && cloud.now() < removed.until) return removed.files;
    removedByGuests.delete(documentName);
    return null;
  }

  function trialOf(document: Document): DocumentTrial {
    const trial = trials.get(document) ?? createDocumentTrial(document);
    trials.set(document, trial);
    return trial;
  }

  function picturesOf(document: Document): BoardPictures {
    const opened = pictures.get(document);
    if (opened) return opened;
    const removed = filesRemovedByGuests(document.name);
    const content = readBoardDocument(documentTypes(document));
    const known: BoardPictures = {
      named: picturesIn(Y.encodeStateAsUpdate(document)).union(removed?.named ?? new Set()),
      shown: picturesInFields(content).union(removed?.shown ?? new Set()),
      loadable: loadablePicturesIn(content).union(removed?.loadable ?? new Set()),
    };
    pictures.set(document, known);
    return known;
  }

  /** Writes the logged edits of a document to the database row, even if nobody has the document open. */
  function store(place: Place): Promise<void> {
    const name = documentNameOf(place);
    return documentQueue.run(name, async () => {
      if (!(await findUnflushedDocuments(database, place.boardId)).includes(name)) return;
      const open = server.documents.get(name);
      const document = open ?? (await readDocument(database, place));
      const state = Y.encodeStateAsUpdate(document);
      const receipt = await storeDocument(database, place, document, state);
      withNewImageDocuments.delete(name);
      if (!receipt || !open) return;
      storeThrottle.begin(name, state.length);
      receipts.set(name, receipt);
      for (const connection of open.getConnections()) sendReceipt(name, connection, 'materialized');
    });
  }

  async function storeNamed(name: string): Promise<void> {
    const place = parseDocumentName(name);
    if (place) await store(place).catch(reportUnstored);
  }

  /** Resolves when the rows contain every acknowledged edit. If one can't be stored, stores the others before it rejects. */
  async function flush(...boardIds: readonly string[]): Promise<void> {
    const errors: unknown[] = [];
    for (const boardId of boardIds) {
      for (const name of await findUnflushedDocuments(database, boardId)) {
        const place = parseDocumentName(name);
        if (place) await store(place).catch((error) => errors.push(error));
      }
    }
    if (errors.length) throw errors[0];
  }

  /** Like `flush`, but only if somebody has just added image documents. Otherwise, the row keeps its revision. */
  async function flushNewImageDocuments(boardId: string): Promise<void> {
    const isAffected = [...withNewImageDocuments].some((name) => parseDocumentName(name)?.boardId === boardId);
    if (isAffected) await flush(boardId);
  }

  /**
   * Allows one connection per window. Returns false if an older one is still open; it is closed, and the window must
   * retry. Everybody on the board can read the session ids, so only those of the same person count. Otherwise, a guest
   * could disconnect members.
   */
  function claimSession(document: Document, seat: Seat, sessionId: string): boolean {
    const others = seatsOf(document).filter(
      (other) => other !== seat && other.sessionId === sessionId && personOf(other) === personOf(seat),
    );
    if (others.length) {
      for (const { socket } of others) socket.terminate();
      end(seat.socket, CLOSE_REASONS.pending);
      return false;
    }
    seat.sessionId = sessionId;
    return true;
  }

  /**
   * Returns false if the id is not the window's own. Otherwise, the other window with this id would get a foreign presence,
   * send it as its own, and be disconnected for that.
   */
  function claimPresence(document: Document, seat: Seat, presenceId: number): boolean {
    const isTaken = seatsOf(document).some((other) => other !== seat && other.presenceId === presenceId);
    if (!isTaken) seat.presenceId ??= presenceId;
    return seat.presenceId === presenceId;
  }

  function sendReceipt(documentName: string, connection: Connection, snapshotStatus: string): void {
    const { place, sessionId } = connection.context as Seat;
    const receipt = receipts.get(documentName);
    if (!receipt || !sessionId) return;
    connection.sendStateless(
      JSON.stringify({
        type: 'board-collaboration-durable-receipt',
        version: 1,
        boardId: place.boardId,
        connectionId: sessionId,
        serverConnectionId: connection.socketId,
        ...receipt,
        snapshotStatus,
      }),
    );
  }

  function accept(request: IncomingMessage, duplex: Duplex, head: Buffer, { isGuest = false } = {}): void {
    sockets.handleUpgrade(request, duplex, head, (socket) => {
      const webRequest = new Request(`http://cloud${request.url}`, { headers: headersOf(request) });
      const guest = isGuest ? 'expected' : null;
      const place = { boardId: '', canvasId: null };
      const unknown = { userId: null, token: null, sessionId: null, presenceId: null };
      const seat: Seat = { ...unknown, socket, guest, place, canvases: '', title: '', previews: new Map() };
      admittedTo.set(socket, new Set());
      const client = server.handleConnection(
        isGuest ? socketForGuest(socket, (name) => server.documents.get(name)) : socket,
        webRequest,
        seat,
      );
      socket.on('message', (data: Buffer) => {
        const message = new Uint8Array(data);
        if (isGuest && !mayGuestSend(message)) end(socket, CLOSE_REASONS.protocolInvalid);
        else if (socket.readyState === socket.OPEN) client.handleMessage(message);
      });
      socket.on('close', (code, reason) => {
        guests.leave(socket);
        admittedTo.delete(socket);
        client.handleClose({ code, reason: reason.toString() });
      });
      socket.on('error', () => {}); // the client disconnected
    });
  }

  /**
   * Disconnects people who lost their access or whose session has ended, and notifies the others if the list of boards
   * or a document with a card has changed.
   */
  async function review(): Promise<void> {
    // Boards that nobody edits again would otherwise keep their entries until the server stops.
    for (const name of removedByGuests.keys()) filesRemovedByGuests(name);
    const connections = [...server.documents.values()].flatMap((document) => document.getConnections());
    const tokens = new Set(connections.flatMap(({ context }) => (context as Seat).token ?? []));
    const valid = new Set<string | null>();
    for (const token of tokens) if (await cloud.verifyToken(token)) valid.add(token);
    for (const connection of connections) await reviewConnection(connection, valid);
    // Somebody may have renamed or edited a document while the guest has the board open.
    const staying = connections.filter(({ context }) => {
      const { guest, socket } = context as Seat;
      return isSeated(guest) && socket.readyState === socket.OPEN;
    });
    const places = new Map(staying.map(({ document, context }) => [document, (context as Seat).place]));
    for (const [document, place] of places) {
      const versions = await updateCardTitles(place);
      for (const connection of staying)
        if (connection.document === document) sendChangedDocuments(connection, versions);
    }
  }

  async function reviewConnection(connection: Connection, validTokens: ReadonlySet<string | null>): Promise<void> {
    const seat = connection.context as Seat;
    if (seat.guest) {
      const closeReason = await guests.review(seat.socket);
      if (closeReason) end(seat.socket, closeReason);
      else await sendTitle(connection, seat);
      return;
    }
    if (!validTokens.has(seat.token)) {
      end(seat.socket, CLOSE_REASONS.tokenInvalid);
      return;
    }
    const access = await readAccess(database, seat.place.boardId, seat.userId);
    const closeReason = closeReasonOf(access, seat.place);
    const isReadOnly = access?.role === 'viewer';
    if (closeReason || isReadOnly !== connection.readOnly) end(seat.socket, closeReason ?? CLOSE_REASONS.accessChanged);
    else if (access) sendCanvasList(connection, seat, access.canvases);
  }

  /** Somebody may have renamed the project or the board while the guest has it open. */
  async function sendTitle(connection: Connection, seat: Seat): Promise<void> {
    const [board] = await database.sql<{ title: string }>('select internal.title_of_canvas($1) as title', [
      seat.place.canvasId,
    ]);
    if (!board || board.title === seat.title) return;
    seat.title = board.title;
    connection.sendStateless(JSON.stringify({ type: 'board-title', title: board.title }));
  }

  /** The guest's page loads the previews of these documents again. Otherwise, it would still show prices that were hidden. */
  function sendChangedDocuments(connection: Connection, versions: ReadonlyMap<string, string>): void {
    const seat = connection.context as Seat;
    if (!isSeated(seat.guest) || !seat.guest.showsPreviews) return;
    const known = seat.previews;
    const documentIds = [...new Set([...known.keys(), ...versions.keys()])].filter(
      (id) => known.get(id) !== versions.get(id),
    );
    if (!documentIds.length) return;
    seat.previews = versions;
    connection.sendStateless(JSON.stringify({ type: 'documents-changed', documentIds }));
  }

  /** Call it before guests see the board. Returns the versions of the documents that have a card. */
  function updateCardTitles(place: Place): Promise<CardState['versions']> {
    const name = documentNameOf(place);
    return documentQueue.run(name, async () => {
      await seedMissingDocument(place);
      const open = server.documents.get(name);
      const { titleUpdate, versions } = await readCardState(
        database,
        place,
        open ?? (await readDocument(database, place)),
      );
      if (!titleUpdate) return versions;
      const nothingAdded = { newPictures: [], newPictureIds: [], imageDocuments: [] };
      await logUpdate(database, place, { update: titleUpdate, userId: null, ...nothingAdded });
      if (open) Y.applyUpdate(open, titleUpdate, { source: 'local' });
      return versions;
    });
  }

  /** Sends the list only to programs that support this message. Others would close the board because of it. */
  function sendCanvasList(connection: Connection, seat: Seat, canvases: Access['canvases']): void {
    const known = JSON.stringify(canvases);
    if (known === seat.canvases || !seat.sessionId || !connection.providerVersion?.includes('"canvas-list/1"')) return;
    seat.canvases = known;
    const { place, sessionId: connectionId } = seat;
    const notice = { type: 'board-canvases-changed', version: 1, boardId: place.boardId, connectionId, canvases };
    connection.sendStateless(JSON.stringify(notice));
  }

  const documentsOf = (boardId: string) =>
    [...server.documents.values()].filter(({ name }) => parseDocumentName(name)?.boardId === boardId);
  const seatsOf = (document: Document) => document.getConnections().map(({ context }) => context as Seat);

  let reviewing: Promise<void> | null = null;
  function startReview(): Promise<void> {
    reviewing ??= review()
      .catch((error) => console.error('[cloud] Open boards could not be reviewed:', error))
      .finally(() => {
        reviewing = null;
      });
    return reviewing;
  }
  const timer = setInterval(startReview, REVIEW_INTERVAL_MS).unref();

  return {
    accept,
    /** Without `canvasId`, returns the people on all boards of the project. */
    presentAt(boardId: string, canvasId?: string): Presence[] {
      const seats = [...server.documents.values()].flatMap(seatsOf);
      return seats.flatMap(({ place, userId, sessionId }) =>
        place.boardId === boardId && place.canvasId === (canvasId ?? place.canvasId) && sessionId && userId
          ? [{ userId, sessionId }]
          : [],
      );
    },
    guests,
    /** Returns whether a board shows a picture, including pictures that were added just now. */
    async showsPicture(place: Place, assetId: string): Promise<boolean> {
      const document = server.documents.get(documentNameOf(place)) ?? (await readDocument(database, place));
      return showsPicture(document, assetId);
    },
    /** Returns the type of the card that shows a document on the board, or null if there is none. */
    async cardTypeOf(place: Place, documentId: string): Promise<string | null> {
      const document = server.documents.get(documentNameOf(place)) ?? (await readDocument(database, place));
      return readCardDocuments(documentTypes(document)).get(documentId) ?? null;
    },
    updateCardTitles,
    flush,
    flushNewImageDocuments,
    /**
     * Checks all connections immediately after a change of rights. A check that is already running may have read the
     * old rights.
     */
    async reviewNow(): Promise<void> {
      await reviewing;
      await startReview();
    },
    /**
     * Disconnects everybody from a project, stores all edits, then calls `work`. The programs reconnect afterwards,
     * with the rights that `work` has left them.
     */
    whileEmpty<Answer>(boardId: string, work: () => Promise<Answer>): Promise<Answer> {
      return projectQueue.run(boardId, async () => {
        // Also disconnect people whose document is still loading. They would otherwise edit with their old rights.
        for (const [socket, projects] of admittedTo) if (projects.has(boardId)) socket.terminate();
        await waitUntilClosed(() => documentsOf(boardId).length === 0);
        await flush(boardId);
        for (const name of removedByGuests.keys()) {
          if (parseDocumentName(name)?.boardId === boardId) removedByGuests.delete(name);
        }
        return work();
      });
    },
    async close(): Promise<void> {
      clearInterval(timer);
      await reviewing;
      for (const socket of sockets.clients) socket.terminate();
      await waitUntilClosed(() => server.documents.size === 0).catch(reportUnstored);
      await documentQueue.idle();
      sockets.close();
    },
  };
}

function personOf({ userId, guest }: Seat): string | null {
  return isSeated(guest) ? guest.id : userId;
}

function isSeated(guest: Seat['guest']): guest is SeatedGuest {
  return guest !== null && guest !== 'expected';
}

/** Waits until the documents are closed. This happens after the last connection ends and the document is stored. */
async function waitUntilClosed(isEmpty: () => boolean): Promise<void> {
  const deadline = AbortSignal.timeout(LEAVE_WITHIN_MS);
  while (!isEmpty()) await setTimeout(10, undefined, { signal: deadline });
}

/** No edit is lost: the log keeps them until the document is stored the next time. */
function reportUnstored(error: unknown): void {
  console.error('[cloud] A shared board could not be stored:', error);
}

function end(socket: WebSocket, { code, reason }: CloseReason): void {
  socket.close(code, reason);
}

/** Not an `Error`: the server would log its message as an internal failure. */
function refusal(reason = 'collaboration-unavailable') {
  return { reason };
}
