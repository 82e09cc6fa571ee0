/** Guest links, for the people who manage a project. The pages behind the links are in `publicPages/guestBoards.ts`. */
import { createHmac, randomUUID } from 'node:crypto';
import { z } from 'zod';
import {
  MAX_PUBLIC_BOARD_LINK_GUESTS,
  MAX_PUBLIC_BOARD_LINK_LABEL,
  PUBLIC_BOARD_LINK_DAYS,
  PUBLIC_BOARD_LINK_PASSWORD,
  type PublicBoardLink,
  type PublicBoardLinkKind,
} from '../../../src/shared/channels/publicBoardLink.ts';
import type { ApiRequest, Cloud, CloudUser, Database, RouteFamily, RouteHandler } from '../../contract.ts';
import { sha256 } from '../../hosted/auth/oneTimeTokens.ts';
import { hashPassword } from '../../hosted/auth/passwords.ts';
import { endLostConnections } from '../collaboration/index.ts';
import { Refusal, requireBody } from '../refusal.ts';

const ROUTES = '/api/public-board-links';
const DAY_MS = 24 * 60 * 60 * 1000;
const DEFAULT_DAYS = 7;
const MAX_LINKS = 50;
const MAX_BOARDS = 500;

type Queries = Pick<Database, 'sql'>;

const boardId = z.string().min(1).max(200);
const canvas = z.strictObject({ boardId, canvasId: z.string().regex(/^[\w-]{8,80}$/) });
/**
 * Trims before measuring, and measures code points instead of UTF-16 units, so an emoji made of a
 * surrogate pair counts as one character, not two.
 */
const label = z
  .string()
  .trim()
  .refine((text) => [...text].length <= MAX_PUBLIC_BOARD_LINK_LABEL);
const days = z.literal(PUBLIC_BOARD_LINK_DAYS);
const password = z.string().min(PUBLIC_BOARD_LINK_PASSWORD.min).max(PUBLIC_BOARD_LINK_PASSWORD.max);
const maxGuests = z.int().min(1).max(MAX_PUBLIC_BOARD_LINK_GUESTS);
const settings = { label: label.optional(), days: days.optional(), password: password.optional() };
/**
 * Both shapes are strict, so a view link with maxGuests is refused instead of having the number
 * silently ignored.
 */
const newLink = z.union([
  canvas.extend({ kind: z.literal('view'), ...settings }),
  canvas.extend({ kind: z.literal('edit'), ...settings, maxGuests: maxGuests.optional() }),
]);
const ownLink = z.strictObject({ boardId, linkId: z.uuid() });
/**
 * A field that is left out stays as it is. For the password, null has a meaning of its own: it
 * removes the password.
 */
const changes = ownLink.extend({
  label: label.optional(),
  extendDays: days.optional(),
  maxGuests: maxGuests.optional(),
  password: password.nullable().optional(),
});

export const family: RouteFamily = {
  name: 'guest links',
  routes: {
    [`POST ${ROUTES}/state`]: route(z.strictObject({ boardId }), readState),
    [`POST ${ROUTES}/list`]: route(z.object({}), list),
    [`POST ${ROUTES}/enable`]: route(canvas, enable),
    [`POST ${ROUTES}/disable`]: route(canvas, disable),
    [`POST ${ROUTES}/create`]: route(newLink, create),
    [`POST ${ROUTES}/update`]: route(changes, update),
    [`POST ${ROUTES}/revoke`]: route(ownLink, revoke),
  },
};

/**
 * Wraps a handler so that it runs with a body that already has the right shape. The handler's
 * fields are put next to success at the top level of the answer, so a handler that returned a
 * field named success would overwrite it.
 */
function route<Input>(
  shape: z.ZodType<Input>,
  run: (cloud: Cloud, input: Input, user: CloudUser, headers: ApiRequest['headers']) => Promise<object>,
): RouteHandler {
  return async ({ user, body, headers }, cloud) => {
    const input = requireBody(shape, body, 'public_board_link_input_invalid');
    return { body: { success: true, ...(await run(cloud, input, user, headers)) } };
  };
}

const refuse = (code: string, status = 409) => new Refusal(status, `public_board_link_${code}`);

interface ManagedBoard extends Record<string, unknown> {
  scope: 'personal' | 'team';
  mode: string;
}

/** Throws a refusal unless the user owns the project or, in a team, is its owner or an admin. */
async function requireManager({ sql }: Queries, id: string, user: CloudUser): Promise<ManagedBoard> {
  const [board] = await sql<ManagedBoard>(
    `select case when user_id is null then 'team' else 'personal' end as scope, internal.sharing_mode(id) as mode
     from boards where id = $1 and deleted_at is null and internal.board_role(id, $2) in ('owner', 'admin')`,
    [id, user.id],
  );
  // A missing board, one in the trash and one that the user may not manage all give the same 404,
  // so the answer doesn't reveal which boards exist.
  if (!board) throw refuse('board_not_found', 404);
  return board;
}

/**
 * The row lock lasts until the surrounding transaction ends. That is why enable and create call
 * this inside a transaction, and before they look for existing links; without a transaction the
 * lock would be gone before the next query.
 */
async function requireCanvas({ sql }: Queries, { boardId: id, canvasId }: z.infer<typeof canvas>): Promise<void> {
  // Lock the project, so that two simultaneous requests can't create more links than allowed. Locking only the board
  // would cause a deadlock with the collaboration server, which locks the project first.
  const [found] = await sql(
    `select 1 from board_canvases c join boards b on b.id = c.board_id
     where c.id = $1 and b.id = $2 and c.deleted_at is null for update of b`,
    [canvasId, id],
  );
  if (!found) throw refuse('board_not_found', 404);
}

/**
 * Derives the token from the link's id and a key outside of the database. This way the link can be shown again,
 * although the database stores only a fingerprint of the token.
 */
function tokenOf(cloud: Cloud, linkId: string): string {
  // The same id and key give the same token each time. With a different key, the addresses shown
  // for existing links would no longer match the fingerprints stored by insert, and findLink would
  // report them as missing.
  return createHmac('sha256', cloud.secretKey('guest links')).update(linkId).digest('base64url');
}

function addressOf(cloud: Cloud, { id, kind }: { id: string; kind: PublicBoardLinkKind }): string {
  return `${cloud.pagesAddress}/${kind === 'view' ? 'v' : 'g'}/${tokenOf(cloud, id)}`;
}

interface StoredLink extends Record<string, unknown> {
  id: string;
  canvas_id: string;
  kind: PublicBoardLinkKind;
  is_switch: boolean;
  label: string;
  password_hash: string | null;
  max_guests: number | null;
  expires_at: Date | null;
  created_at: Date;
  revoked_at: Date | null;
}

function shownLink(cloud: Cloud, link: StoredLink): PublicBoardLink {
  // Links made by the switch have no expiry, and this fallback would show them as expired from the
  // start. readState therefore filters them out and shows just their address.
  const expiresAt = link.expires_at ?? link.created_at;
  return {
    id: link.id,
    kind: link.kind,
    label: link.label,
    url: addressOf(cloud, link),
    expiresAt: expiresAt.toISOString(),
    expired: expiresAt.getTime() <= cloud.now(),
    maxGuests: link.max_guests,
    passwordSet: link.password_hash !== null,
    createdAt: link.created_at.toISOString(),
  };
}

async function readState(cloud: Cloud, { boardId: id }: { boardId: string }, user: CloudUser) {
  const { scope, mode } = await requireManager(cloud.database, id, user);
  // Expired links are included, because update can still extend them. Revoked ones are gone for
  // good.
  const links = await cloud.database.sql<StoredLink>(
    'select * from api.board_links where board_id = $1 and revoked_at is null order by created_at desc',
    [id],
  );
  const canvases = await cloud.database.sql<{ id: string; name: string }>(
    'select id, name from board_canvases where board_id = $1 and deleted_at is null order by position, created_at, id',
    [id],
  );
  return {
    scope,
    edit: mode === 'shared' ? { allowed: true } : { allowed: false, reason: 'sharing_required' },
    canvases: canvases.map(({ id: canvasId, name }) => {
      const own = links.filter((link) => link.canvas_id === canvasId);
      // A canvas has two sorts of links: the one behind the simple on/off switch, reported as
      // enabled and url, and the separately created ones in links.
      const single = own.find((link) => link.is_switch);
      return {
        canvasId,
        name,
        enabled: single !== undefined,
        url: single ? addressOf(cloud, single) : null,
        links: own.filter((link) => !link.is_switch).map((link) => shownLink(cloud, link)),
      };
    }),
  };
}

async function list({ database, now }: Cloud, _input: object, user: CloudUser) {
  // Unlike readState, this leaves out expired links, and it counts the switch's link among the
  // view links. A canvas without a current link has no row at all. The numbers in group by and
  // order by are positions in the select list, so reordering the columns changes the grouping and
  // the sorting by name.
  const boards = await database.sql(
    `select l.board_id as "boardId", l.canvas_id as "canvasId", internal.title_of_canvas(c.id) as name,
       count(*) filter (where l.kind = 'view')::integer as "viewLinks",
       count(*) filter (where l.kind = 'edit')::integer as "editLinks"
     from api.board_links l join boards b on b.id = l.board_id join board_canvases c on c.id = l.canvas_id
     where l.revoked_at is null and (l.expires_at is null or l.expires_at > $2)
       and b.deleted_at is null and c.deleted_at is null and internal.board_role(b.id, $1) in ('owner', 'admin')
     group by 1, 2, 3 order by 3, 2 limit ${MAX_BOARDS}`,
    [user.id, new Date(now())],
  );
  return { boards };
}

async function enable(cloud: Cloud, place: z.infer<typeof canvas>, user: CloudUser) {
  return cloud.database.transaction(async (database) => {
    await requireManager(database, place.boardId, user);
    await requireCanvas(database, place);
    // The lookup comes after the lock in requireCanvas. A second simultaneous request waits there,
    // then finds the link of the first one and returns the same address instead of adding another
    // link.
    const [known] = await database.sql<StoredLink>(
      'select * from api.board_links where canvas_id = $1 and is_switch and revoked_at is null',
      [place.canvasId],
    );
    const link =
      known ?? (await insert(cloud, database, { ...place, kind: 'view', isSwitch: true, createdBy: user.id }));
    return { enabled: true, url: addressOf(cloud, link) };
  });
}

/**
 * Switching off a canvas that has no active switch link changes no rows and still succeeds.
 * Enabling it again later inserts a new link with a new address, because enable ignores revoked
 * ones.
 */
async function disable(cloud: Cloud, place: z.infer<typeof canvas>, user: CloudUser) {
  await requireManager(cloud.database, place.boardId, user);
  await cloud.database.sql(
    `update api.board_links set revoked_at = $3
     where board_id = $1 and canvas_id = $2 and is_switch and revoked_at is null`,
    [place.boardId, place.canvasId, new Date(cloud.now())],
  );
  // Comes after the new state is stored; update and revoke keep the same order.
  await endLostConnections(cloud);
  return { enabled: false, url: null };
}

async function create(cloud: Cloud, input: z.infer<typeof newLink>, user: CloudUser, headers: ApiRequest['headers']) {
  // If the answer was lost, the program repeats the request with the same key.
  const { data: key } = z.uuid().safeParse(headers['idempotency-key']);
  // Hashing happens before the transaction, so that the project isn't locked while it runs.
  const passwordHash = input.password ? await hashPassword(input.password) : null;
  return cloud.database.transaction(async (database) => {
    const { mode } = await requireManager(database, input.boardId, user);
    await requireCanvas(database, input);
    // Applies to view links too, whereas enable doesn't look at the mode.
    if (mode !== 'shared') throw refuse('sharing_required');
    // The key doubles as the id of the link, which is how a repeated request finds the link it
    // made before. Without a key the comparison with null matches no row.
    const [known] = await database.sql<StoredLink>(
      'select * from api.board_links where id = $1 and canvas_id = $2 and created_by = $3',
      [key ?? null, input.canvasId, user.id],
    );
    // Comes before the limit, so that repeating the request for the fiftieth link returns that
    // link instead of a refusal. The settings in the repeated request are not applied.
    if (known && !known.revoked_at) return { link: shownLink(cloud, known) };
    // Expired links still take up a place until they are revoked; the switch's link doesn't. With
    // 49 links another one is allowed, with 50 it is refused.
    const [{ count } = { count: 0 }] = await database.sql<{ count: number }>(
      `select count(*)::integer as count from api.board_links
       where canvas_id = $1 and not is_switch and revoked_at is null`,
      [input.canvasId],
    );
    if (count >= MAX_LINKS) throw refuse('limit');
    // If the link with this key has been revoked, its row still occupies the id, so the new link
    // needs a random one.
    const id = known ? undefined : key;
    const link = { ...input, id, passwordHash, createdBy: user.id };
    return { link: shownLink(cloud, await insert(cloud, database, link)) };
  });
}

interface NewLink extends z.infer<typeof canvas> {
  id?: string | undefined;
  kind: PublicBoardLinkKind;
  createdBy: string;
  isSwitch?: boolean;
  label?: string | undefined;
  days?: number | undefined;
  passwordHash?: string | null;
  maxGuests?: number | undefined;
}

/**
 * The id is chosen here and not by the database, because the token is derived from it and its hash
 * has to be in the same insert.
 */
async function insert(cloud: Cloud, { sql }: Queries, link: NewLink): Promise<StoredLink> {
  const id = link.id ?? randomUUID();
  const time = cloud.now();
  // Switch links don't expire. Others without a chosen number of days last 7 × 86,400,000 ms from
  // now.
  const expiresAt = link.isSwitch ? null : new Date(time + (link.days ?? DEFAULT_DAYS) * DAY_MS);
  // The last value, not $6, reuses the is_switch parameter: previews are on for created links and
  // off for the switch's link.
  const [stored] = await sql<StoredLink>(
    `insert into api.board_links (id, token_sha256, board_id, canvas_id, kind, is_switch, label, password_hash, max_guests,
       expires_at, created_at, created_by, shows_previews)
     values ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, not $6) returning *`,
    [
      ...[id, sha256(tokenOf(cloud, id)), link.boardId, link.canvasId, link.kind, link.isSwitch ?? false],
      ...[
        link.label ?? '',
        link.passwordHash ?? null,
        link.maxGuests ?? null,
        expiresAt,
        new Date(time),
        link.createdBy,
      ],
    ],
  );
  if (!stored) throw new Error('The link was not stored.');
  return stored;
}

async function update(cloud: Cloud, input: z.infer<typeof changes>, user: CloudUser) {
  const { boardId: id, linkId, extendDays, ...wanted } = input;
  // Null stands both for a password that was left out and for one to be removed. The query tells
  // them apart by $5, which is true whenever the field was sent.
  const passwordHash = wanted.password ? await hashPassword(wanted.password) : null;
  await requireManager(cloud.database, id, user);
  // An extension starts from the expiry or from now, whichever is later: adding 7 days to a link
  // with 3 days left gives 10, and to one that expired yesterday gives 7 from now. Without an
  // extension, greatest ignores the null and zero days are added, so the expiry stays the same.
  const [link] = await cloud.database.sql<StoredLink>(
    `update api.board_links set label = coalesce($3, label), max_guests = coalesce($4, max_guests),
       password_hash = case when $5 then $6 else password_hash end,
       expires_at = greatest(expires_at, $7) + $8 * interval '1 day'
     where id = $1 and board_id = $2 and not is_switch and revoked_at is null and (kind = 'edit' or $4::integer is null)
     returning *`,
    [
      ...[linkId, id, wanted.label ?? null, wanted.maxGuests ?? null],
      ...[wanted.password !== undefined, passwordHash],
      ...(extendDays ? [new Date(cloud.now()), extendDays] : [null, 0]),
    ],
  );
  // Also reached for a revoked link, the switch's link, a link of another board, and a view link
  // for which maxGuests was sent, since the condition in the query matches none of them.
  if (!link) throw refuse('not_found', 404);
  await endLostConnections(cloud);
  return { link: shownLink(cloud, link) };
}

async function revoke(cloud: Cloud, { boardId: id, linkId }: z.infer<typeof ownLink>, user: CloudUser) {
  await requireManager(cloud.database, id, user);
  // Revoking twice succeeds and keeps the first time. The row itself stays, so that visitors learn
  // that the link was revoked and not that it is missing.
  const [revoked] = await cloud.database.sql(
    `update api.board_links set revoked_at = coalesce(revoked_at, $3)
     where id = $1 and board_id = $2 and not is_switch returning 1`,
    [linkId, id, new Date(cloud.now())],
  );
  if (!revoked) throw refuse('not_found', 404);
  // The tickets already stopped working with revoked_at, because readGuest checks it; this removes
  // the names and hashes stored with them.
  await cloud.database.sql('delete from api.board_link_guests where link_id = $1', [linkId]);
  await endLostConnections(cloud);
  return {};
}
