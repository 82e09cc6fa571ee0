/**
 * Routes for real-time collaboration: the address of the server, who is present, and how a project gets its shared
 * documents.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { z } from 'zod';
import { BOARD_COLLABORATION_MAX_STATE_BYTES } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { toBoardContent } from '../../../src/shared/board/content/storedForm.ts';
import { MAX_PUBLIC_BOARD_LINK_GUESTS } from '../../../src/shared/channels/publicBoardLink.ts';
import type { ApiAnswer, Cloud, CloudUser, Database, ProcedureMiddleware, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { openRooms, type Rooms } from './rooms.ts';
import { type NewestBody, readReceipt, seedDocuments } from './storedDocuments.ts';

const SOCKET_PATH = '/api/collaboration';
const MAX_SHOWN_PEOPLE = 3;
const MAX_LINKS_WITH_GUESTS = 200;
const UNSTORED_BOARDS = `select distinct d.board_id as id from api.collaboration_updates u
  join board_collaboration_documents d on d.name = u.name`;

const boardId = z.string().min(1).max(200);
const revision = z.int().min(0);
const presenceRequest = z.strictObject({ boardIds: z.array(boardId).max(100) });
const migration = z.strictObject({ boardId, boardRevision: revision, canvasId: z.string().optional() });
const preparation = z.object({
  operationId: z.string().nullish(),
  boardId,
  projectId: z.string(),
  boardRevision: revision,
  expectedSharingStateVersion: revision.optional(),
  canvasId: z.string().optional(),
  snapshot: z.record(z.string(), z.unknown()).optional(),
});

/** One server per cloud, because tests start several clouds in one process. */
const rooms = new WeakMap<Cloud, Rooms>();

function roomsOf(cloud: Cloud): Rooms {
  const open = rooms.get(cloud) ?? openRooms(cloud);
  rooms.set(cloud, open);
  return open;
}

/**
 * Writes all pending edits of a project to its row. During collaboration, the row is only updated from time to time.
 * Does nothing if the account has no access, so that strangers can't put load on the server.
 */
export async function flushBoardEdits(cloud: Cloud, userId: string, boardId: string): Promise<void> {
  const [board] = await cloud.database.sql<{ role: string | null }>('select internal.board_role($1, $2) as role', [
    boardId,
    userId,
  ]);
  if (board?.role) await roomsOf(cloud).flush(boardId);
}

/** Writes all pending edits of the projects that the account can see to their rows. */
export async function flushAccountEdits(cloud: Cloud, userId: string): Promise<void> {
  const behind = await cloud.database.sql<{ id: string }>(
    `${UNSTORED_BOARDS} where $1 in (select internal.board_people(d.board_id))`,
    [userId],
  );
  await roomsOf(cloud).flush(...behind.map(({ id }) => id));
}

/** Disconnects everybody who may no longer read the board that they have open. */
export async function endLostConnections(cloud: Cloud): Promise<void> {
  await rooms.get(cloud)?.reviewNow();
}

export function isPresent(cloud: Cloud, userId: string, boardId: string): boolean {
  return (
    rooms
      .get(cloud)
      ?.presentAt(boardId)
      .some((person) => person.userId === userId) ?? false
  );
}

/** Access for the pages of guests, which can't use the routes above. */
export function guestAccess(cloud: Cloud) {
  const { accept, guests, presentAt, showsPicture, cardTypeOf, updateCardTitles } = roomsOf(cloud);
  return {
    accept: (request: IncomingMessage, socket: Duplex, head: Buffer) =>
      accept(request, socket, head, { isGuest: true }),
    check: guests.check,
    countOthers: guests.countOthers,
    presentAt,
    showsPicture,
    cardTypeOf,
    updateCardTitles,
  };
}

const flushFirst: ProcedureMiddleware = async ({ user, input }, run, cloud) => {
  await flushBoardEdits(cloud, user.id, String(input.p_source_board_id ?? input.p_board_id));
  return run();
};

/**
 * Stores the edits of people who lose their access: the project keeps only those image documents of them that its row
 * shows. Then disconnects them immediately, without delaying the answer.
 */
const endAccess: ProcedureMiddleware = async ({ user }, run, cloud) => {
  // Removing somebody must also work if the disk is full.
  await flushAccountEdits(cloud, user.id).catch((error) => console.error('[cloud] Edits were not stored:', error));
  const answer = await run();
  void endLostConnections(cloud);
  return answer;
};

export const family: RouteFamily = {
  name: 'collaboration',
  upgrades: { [SOCKET_PATH]: (request, socket, head, cloud) => roomsOf(cloud).accept(request, socket, head) },
  publicRoutes: {
    'GET /api/collaboration/endpoint': (_request, cloud) => ({ body: { webSocketUrl: socketAddress(cloud) } }),
  },
  routes: {
    'POST /api/collaboration/presence': ({ user, body }, cloud) =>
      readPresence(requireBody(presenceRequest, body), user, cloud),

    'POST /api/collaboration/guest-presence': ({ user, body }, cloud) =>
      readGuestPresence(requireBody(z.strictObject({ boardId }), body), user, cloud),

    'GET /api/collaboration/solo/eligibility': (_request, cloud) => ({
      body: { success: true, eligible: cloud.settings.TARVEXBRD_SOLO_BOARDS === '1' },
    }),
    'POST /api/collaboration/solo/migrate': async ({ user, body }, cloud) => {
      const { boardId: id, boardRevision, canvasId: _shown } = requireBody(migration, body);
      const { wasOpen, ...facts } = await openForCollaboration(cloud, user, {
        boardId: id,
        boardRevision,
        mode: 'solo',
      });
      const status = wasOpen ? 'already_solo' : 'migrated';
      return { body: { success: true, status, boardId: id, sharingMode: 'solo', ...facts, documentSeeded: !wasOpen } };
    },
    'POST /api/collaboration/solo/settle': async ({ user, body }, cloud) => {
      const { boardId: id } = requireBody(z.strictObject({ boardId }), body);
      const { mode } = await readOwnRow(cloud.database, user, id);
      await roomsOf(cloud).flush(id);
      return { body: { success: true, boardId: id, settled: true, sharingMode: mode, compacted: 0, pending: 0 } };
    },

    'POST /api/collaboration/share/prepare': async ({ user, body }, cloud) => {
      const { snapshot, canvasId, ...request } = requireBody(preparation, body);
      const newest = snapshot && { canvasId: canvasId ?? `cv1_${request.boardId}`, content: toBoardContent(snapshot) };
      await openForCollaboration(cloud, user, { ...request, mode: 'shared', newest });
      return readPreparation(request, user, cloud);
    },
    'POST /api/collaboration/share/prepare/status': ({ user, body }, cloud) =>
      readPreparation(requireBody(preparation, body), user, cloud),

    'POST /api/telemetry/collaboration-recovery': async ({ user, body }, cloud) => {
      const report = requireBody(z.looseObject({ id: z.uuid() }), body);
      await cloud.database.sql(
        'insert into api.collaboration_recovery_reports (id, user_id, report) values ($1, $2, $3) on conflict do nothing',
        [report.id, user.id, JSON.stringify(report)],
      );
      return { body: { success: true, id: report.id } };
    },
  },
  aroundProcedures: {
    rpc_project_duplicate: flushFirst,
    rpc_board_canvas_copy: flushFirst,
    rpc_board_files_keep: flushFirst,
    read_board_nodes_naming: flushFirst,
    revoke_board_access: endAccess,
    leave_board_access: endAccess,
    revoke_project_access: endAccess,
    leave_project_access: endAccess,
    /**
     * The members of a shared folder lose the projects that leave it. The owner can only move a project at its latest
     * revision, so don't store all edits first: it would be impossible to move a project while somebody types in it.
     */
    async move_board_cas({ input }, run, cloud) {
      await roomsOf(cloud)
        .flushNewImageDocuments(String(input.p_board_id))
        .catch((error) => console.error('[cloud] Edits were not stored:', error));
      const answer = await run();
      void endLostConnections(cloud);
      return answer;
    },
    delete_project_move_boards: endAccess,
    /**
     * Disconnect everybody and write all edits before a project becomes private, because from then on clients use the
     * row again.
     */
    async set_board_sharing_mode({ user, input }, run, cloud) {
      const { p_board_id: id, p_mode: wanted } = input;
      const [own] = await cloud.database.sql(
        `select from boards where id = $1 and user_id = $2 and internal.sharing_mode(id) in ('preparing', 'shared')`,
        [id, user.id],
      );
      return own && wanted === 'private' ? roomsOf(cloud).whileEmpty(String(id), run) : run();
    },
  },
  start(cloud) {
    const flushed = flushAfterCrash(cloud).catch((error) => console.error('[cloud] Shared boards are behind:', error));
    return async () => {
      await flushed;
      await rooms.get(cloud)?.close();
    };
  },
};

/**
 * If the cloud was killed, some edits are only in the log. Lists and copies read the rows, so write those edits there.
 */
async function flushAfterCrash(cloud: Cloud): Promise<void> {
  const behind = await cloud.database.sql<{ id: string }>(UNSTORED_BOARDS);
  await roomsOf(cloud).flush(...behind.map(({ id }) => id));
}

function socketAddress({ apiAddress }: Cloud): string {
  return `${apiAddress.replace(/^http/, 'ws')}${SOCKET_PATH}`;
}

async function readPresence({ boardIds }: z.output<typeof presenceRequest>, user: CloudUser, cloud: Cloud) {
  const readable = await cloud.database.sql<{ id: string }>(
    'select id from boards where id = any ($1) and internal.board_role(id, $2) is not null',
    [boardIds, user.id],
  );
  const boards = readable.flatMap(({ id }) => {
    const others = new Set(
      roomsOf(cloud)
        .presentAt(id)
        .map(({ userId }) => userId)
        .filter((userId) => userId !== user.id),
    );
    return others.size ? [{ boardId: id, count: others.size, userIds: [...others].slice(0, MAX_SHOWN_PEOPLE) }] : [];
  });
  return { body: { presenceKnown: true, boards } };
}

async function readGuestPresence({ boardId: id }: { boardId: string }, user: CloudUser, cloud: Cloud) {
  const [board] = await cloud.database.sql<{ role: string | null }>('select internal.board_role($1, $2) as role', [
    id,
    user.id,
  ]);
  if (!board?.role) throw new Refusal(404, 'board_not_found');
  const byLink = Map.groupBy(roomsOf(cloud).guests.at(id), ({ linkId }) => linkId);
  const links = [...byLink].slice(0, MAX_LINKS_WITH_GUESTS).map(([linkId, seated]) => {
    const guests = [...new Map(seated.map((guest) => [guest.id, guest])).values()].slice(
      0,
      MAX_PUBLIC_BOARD_LINK_GUESTS,
    );
    return { linkId, count: guests.length, names: guests.flatMap(({ name }) => name ?? []) };
  });
  return { body: { presenceKnown: true, links } };
}

interface Opening {
  boardId: string;
  boardRevision: number;
  expectedSharingStateVersion?: number | undefined;
  mode: 'solo' | 'shared';
  newest?: NewestBody | undefined;
}

/**
 * Creates the shared documents of a project and changes its sharing mode in one transaction. Repeated calls change
 * nothing.
 */
async function openForCollaboration(cloud: Cloud, user: CloudUser, opening: Opening) {
  const { boardId: id, mode } = opening;
  return cloud.database.transaction(async (database) => {
    const row = await readOwnRow(database, user, id);
    const wasOpen = row.mode === 'solo' || row.mode === 'shared';
    if (row.mode === 'shared' && mode === 'solo') throw new Refusal(409, 'board_already_shared');
    if (!wasOpen) requireExpected(row, opening);
    const [written] = await database.sql<{ version: number }>(
      'select internal.write_sharing_mode($1, $2)::integer as version',
      [id, mode],
    );
    await seedDocuments(database, id, opening.newest);
    if (!wasOpen) {
      await requireOpenableDocuments(database, id);
      await database.sql('select internal.put_own_pictures_on_board($1)', [id]);
    }
    const { revision: boardRevision } = await readOwnRow(database, user, id);
    return { wasOpen, sharingStateVersion: written?.version ?? 0, boardRevision };
  });
}

/** Programs refuse larger documents. Without this check, sharing would succeed, and then nobody could open the board. */
async function requireOpenableDocuments({ sql }: Pick<Database, 'sql'>, id: string): Promise<void> {
  const [large] = await sql(
    'select from board_collaboration_documents where board_id = $1 and octet_length(state) > $2',
    [id, BOARD_COLLABORATION_MAX_STATE_BYTES],
  );
  if (large) throw new Refusal(413, 'board_collaboration_state_size_invalid');
}

/**
 * Throws a refusal if the row has changed since the window loaded it, because the window's content is based on that
 * version.
 */
function requireExpected(row: OwnRow, { boardRevision, expectedSharingStateVersion = row.version }: Opening): void {
  const details = { boardRevision: row.revision, sharingStateVersion: row.version };
  if (boardRevision !== row.revision) throw new Refusal(409, 'board_revision_conflict', { details });
  if (expectedSharingStateVersion !== row.version) throw new Refusal(409, 'board_sharing_state_conflict', { details });
}

async function readPreparation(
  { operationId = null, boardId: id, projectId, boardRevision: expectedBoardRevision }: z.output<typeof preparation>,
  user: CloudUser,
  { database }: Cloud,
): Promise<ApiAnswer> {
  const { revision: boardRevision, mode, version, canvas } = await readOwnRow(database, user, id);
  const common = { success: true, operationId, boardId: id, projectId, expectedBoardRevision, boardRevision };
  const receipt = mode === 'shared' && canvas ? await readReceipt(database, { boardId: id, canvasId: canvas }) : null;
  if (!receipt) {
    const isAsked = mode === 'preparing';
    const phase = isAsked ? 'requested' : 'unavailable';
    return { body: { ...common, phase, documentReady: false, resumable: isAsked } };
  }
  const { documentId, serverStateRevision, serverUpdatedAt, boardUpdatedAt } = receipt;
  const document = { documentId, serverStateRevision, serverUpdatedAt, boardUpdatedAt };
  const sharing = { sharingMode: 'shared', sharingStateVersion: version };
  return { body: { ...common, phase: 'complete', documentReady: true, resumable: false, ...sharing, ...document } };
}

interface OwnRow {
  revision: number;
  mode: string;
  version: number;
  /** Id of the project's first board. */
  canvas: string | null;
}

async function readOwnRow(database: Pick<Database, 'sql'>, user: CloudUser, id: string): Promise<OwnRow> {
  const [row] = await database.sql<OwnRow>(
    `select b.revision, internal.sharing_mode(b.id) as mode, internal.canvas_list(b.id) #>> '{0,id}' as canvas,
       coalesce((select state_version from board_share_settings where board_id = b.id), 0)::integer as version
     from boards b where b.id = $1 and b.user_id = $2 and b.deleted_at is null for update`,
    [id, user.id],
  );
  if (!row) throw new Refusal(404, 'board_not_found');
  return row;
}
