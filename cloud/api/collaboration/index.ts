/** Where boards are edited together, who is there, and how a board comes there. */
import { z } from 'zod';
import { toBoardContent } from '../../../src/shared/board/storedForm.ts';
import type { ApiAnswer, Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { openRooms, type Rooms } from './rooms.ts';
import { readReceipt, type Seeding, seedDocuments } from './storedDocuments.ts';

const SOCKET_PATH = '/api/collaboration';
const MAX_SHOWN_PEOPLE = 3;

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

/** The rooms of each cloud, since tests run several in one process. */
const rooms = new WeakMap<Cloud, Rooms>();

function roomsOf(cloud: Cloud): Rooms {
  const open = rooms.get(cloud) ?? openRooms(cloud);
  rooms.set(cloud, open);
  return open;
}

export const family: RouteFamily = {
  name: 'collaboration',
  upgrades: { [SOCKET_PATH]: (request, socket, head, cloud) => roomsOf(cloud).accept(request, socket, head) },
  publicRoutes: {
    'GET /api/collaboration/endpoint': (_request, cloud) => ({ body: { webSocketUrl: socketAddress(cloud) } }),
  },
  routes: {
    'POST /api/collaboration/presence': ({ user, body }, cloud) =>
      readPresence(requireBody(presenceRequest, body), user, cloud),

    'GET /api/collaboration/solo/eligibility': (_request, cloud) => ({
      body: { success: true, eligible: cloud.settings.TARVEXBRD_SOLO_BOARDS === '1' },
    }),
    'POST /api/collaboration/solo/migrate': async ({ user, body }, cloud) => {
      const { boardId: id, boardRevision } = requireBody(migration, body);
      const moved = await openForCollaboration(cloud, user, { boardId: id, boardRevision, mode: 'solo' });
      const status = moved.wasOpen ? 'already_solo' : 'migrated';
      return {
        body: { success: true, status, boardId: id, sharingMode: 'solo', ...moved, documentSeeded: !moved.wasOpen },
      };
    },
    'POST /api/collaboration/solo/settle': async ({ user, body }, cloud) => {
      const { boardId: id } = requireBody(z.strictObject({ boardId }), body);
      await requireOwner(cloud, user, id);
      await roomsOf(cloud).settle(id);
      return { body: { success: true, boardId: id, settled: true, compacted: 0, pending: 0 } };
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
  start: (cloud) => () => rooms.get(cloud)?.close(),
};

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

interface Opening {
  boardId: string;
  boardRevision: number;
  expectedSharingStateVersion?: number | undefined;
  mode: 'solo' | 'shared';
  newest?: Seeding['newest'];
}

/** Makes the documents of a private row and lets them count from now on, in one step. */
async function openForCollaboration(cloud: Cloud, user: CloudUser, opening: Opening) {
  await roomsOf(cloud).settle(opening.boardId);
  return cloud.database.transaction(async (database) => {
    const [row] = await database.sql<{ revision: number; mode: string; version: number }>(
      `select b.revision, internal.sharing_mode(b.id) as mode, coalesce(s.state_version, 0)::integer as version
       from boards b left join board_share_settings s on s.board_id = b.id
       where b.id = $1 and b.user_id = $2 and b.deleted_at is null for update of b`,
      [opening.boardId, user.id],
    );
    if (!row) throw new Refusal(404, 'board_not_found');
    const isExpected = (opening.expectedSharingStateVersion ?? row.version) === row.version;
    const wasOpen = row.mode === 'solo' || row.mode === 'shared';
    if (!wasOpen && (!isExpected || opening.boardRevision !== row.revision)) {
      throw new Refusal(409, 'board_revision_conflict', { details: { boardRevision: row.revision } });
    }
    // Of an open board the documents are newer than any body that a window sends.
    await seedDocuments(database, opening.boardId, wasOpen ? {} : { replace: true, newest: opening.newest });
    const mode = row.mode === 'shared' ? 'shared' : opening.mode;
    const [settings] = await database.sql<{ version: number }>(
      `insert into board_share_settings as s (board_id, sharing_mode, state_version) values ($1, $2, 1)
       on conflict (board_id) do update set sharing_mode = $2, updated_at = now(),
         state_version = s.state_version + (s.sharing_mode <> $2)::integer
       returning state_version::integer as version`,
      [opening.boardId, mode],
    );
    const [board] = await database.sql<{ revision: number }>('select revision from boards where id = $1', [
      opening.boardId,
    ]);
    return { wasOpen, sharingStateVersion: settings?.version ?? 0, boardRevision: board?.revision ?? row.revision };
  });
}

async function readPreparation(
  { operationId = null, boardId: id, projectId, boardRevision: expectedBoardRevision }: z.output<typeof preparation>,
  user: CloudUser,
  cloud: Cloud,
): Promise<ApiAnswer> {
  await requireOwner(cloud, user, id);
  const [row] = await cloud.database.sql<{
    revision: number;
    mode: string;
    version: number;
    updated_at: string;
    canvas: string;
  }>(
    `select b.revision, internal.sharing_mode(b.id) as mode, coalesce(s.state_version, 0)::integer as version, b.updated_at,
       internal.canvas_list(b.id) #>> '{0,id}' as canvas
     from boards b left join board_share_settings s on s.board_id = b.id where b.id = $1`,
    [id],
  );
  const receipt = row?.canvas ? await readReceipt(cloud.database, { boardId: id, canvasId: row.canvas }) : null;
  const common = {
    success: true,
    operationId,
    boardId: id,
    projectId,
    expectedBoardRevision,
    boardRevision: row?.revision,
  };
  if (row?.mode !== 'shared' || !receipt) {
    return { body: { ...common, phase: 'requested', documentReady: false, resumable: true } };
  }
  const { documentId, serverStateRevision, serverUpdatedAt, boardUpdatedAt } = receipt;
  const shared = { sharingMode: 'shared', sharingStateVersion: row.version };
  return {
    body: {
      ...common,
      phase: 'complete',
      documentReady: true,
      resumable: false,
      ...shared,
      documentId,
      serverStateRevision,
      serverUpdatedAt,
      boardUpdatedAt,
    },
  };
}

async function requireOwner({ database }: Cloud, user: CloudUser, id: string): Promise<void> {
  const [owned] = await database.sql('select from boards where id = $1 and user_id = $2 and deleted_at is null', [
    id,
    user.id,
  ]);
  if (!owned) throw new Refusal(404, 'board_not_found');
}
