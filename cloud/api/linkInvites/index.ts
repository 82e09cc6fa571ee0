/** Invitations to a board or a team by link. They also work for people without an account. */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { InspectedLinkInvite, LinkInvite, LinkInviteTarget } from '../../../src/shared/channels/linkInvite.ts';
import { uuid } from '../../../src/shared/records/shapes.ts';
import { assignableTeamRole, emailAddress, organizationId } from '../../../src/shared/teams/teamValues.ts';
import type { Cloud, CloudUser, RouteFamily, RouteHandler } from '../../contract.ts';
import { sha256 } from '../../hosted/auth/oneTimeTokens.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { type Queries, requireRole } from '../team/organizations/commands.ts';
import { acceptInvite, invite as inviteToTeam } from '../team/organizations/members.ts';
import { linkMail } from './mail.ts';

const ROUTES = '/api/link-invites';

const board = z.strictObject({ targetKind: z.literal('board'), boardId: z.string().min(1).max(200) });
const team = z.strictObject({ targetKind: z.literal('team'), organizationId });
const invitation = z.union([
  board.extend({ email: emailAddress }),
  team.extend({ email: emailAddress, role: assignableTeamRole }),
]);
const token = z.strictObject({ token: z.string().regex(/^[\w-]{43}$/) });

export const family: RouteFamily = {
  name: 'invite links',
  routes: {
    [`POST ${ROUTES}/create`]: route(invitation, create),
    [`POST ${ROUTES}/list`]: route(z.union([board, team]), list),
    [`POST ${ROUTES}/revoke`]: route(z.strictObject({ inviteId: uuid }), revoke),
    [`POST ${ROUTES}/inspect`]: route(token, inspect),
    [`POST ${ROUTES}/accept`]: route(token, accept),
  },
};

function route<Input>(
  shape: z.ZodType<Input>,
  run: (cloud: Cloud, user: CloudUser, input: Input) => Promise<object>,
): RouteHandler {
  return async ({ user, body }, cloud) => {
    const input = requireBody(shape, body, 'link_invite_input_invalid');
    try {
      return { body: { success: true, ...(await run(cloud, user, input)) } };
    } catch (error) {
      // Team routes report refusals with status 200, but clients of this route expect an error status.
      throw error instanceof Refusal && error.status === 200 ? refuse(error.code) : error;
    }
  };
}

const refuse = (code: string, status = 409) => new Refusal(status, code);

/**
 * The state of the link `i`. A link to a team comes with an invitation in the inbox, so it also ends when that one is
 * answered or canceled.
 */
const STATE = `case
    when exists (select from boards b where b.id = i.board_id and b.deleted_at is not null) then 'revoked'
    when i.status <> 'pending' or i.organization_id is null then internal.invite_state(i.status, i.expires_at)
    when exists (select from organization_members m join auth.users u on u.id = m.user_id
      where m.organization_id = i.organization_id and u.email = i.email) then 'accepted'
    when not exists (select from organization_invites t
      where t.organization_id = i.organization_id and t.email = i.email and t.status = 'pending') then 'revoked'
    else internal.invite_state(i.status, i.expires_at) end`;
/** The account gets the role of the invitation in the inbox, which can change later. */
const ROLE = `coalesce((select t.role from organization_invites t
    where t.organization_id = i.organization_id and t.email = i.email and t.status = 'pending'), i.role)`;
const LISTED = `i.id as "inviteId", i.email, ${ROLE} as role, ${STATE} as status, i.created_at as "createdAt", i.expires_at as "expiresAt"`;

async function create(cloud: Cloud, user: CloudUser, input: z.infer<typeof invitation>) {
  const { email } = input;
  const secret = randomBytes(32).toString('base64url');
  if (input.targetKind === 'team') {
    // Also creates an invitation in the inbox, in case the address already has an account.
    const { organizationId, role } = input;
    await inviteToTeam(cloud, user, { organizationId, role, email }, null);
  }
  const { invite, name } = await cloud.database.transaction(async (database) => {
    const name = await requireManager(database, user, input);
    if (input.targetKind === 'board') await requireNotMember(database, input.boardId, email);
    const target = columnsOf(input);
    // A new link for the same address replaces the previous ones.
    await database.sql(
      `update api.link_invites set status = 'revoked'
       where email = $3 and status = 'pending' and (board_id = $1 or organization_id = $2)`,
      [...target, email],
    );
    const [invite] = await database.sql<LinkInvite & Record<string, unknown>>(
      `insert into api.link_invites as i (token_sha256, board_id, organization_id, email, role, invited_by)
       values ($1, $2, $3, $4, $5, $6) returning ${LISTED}`,
      [sha256(secret), ...target, email, input.targetKind === 'team' ? input.role : null, user.id],
    );
    return { invite, name };
  });
  // Browsers don't send the part after "#" to servers, so the token never appears in a log.
  const link = `${cloud.apiAddress}/invite#${secret}`;
  // The link can also be copied, so a failure here must not be reported as a failed invitation.
  const isMailed = await cloud.sendMail(linkMail(email, name, link)).then(
    () => true,
    (error) => {
      console.error('[cloud] An invite link was not sent:', error);
      return false;
    },
  );
  return { invite, link, isMailed };
}

async function list({ database }: Cloud, user: CloudUser, target: LinkInviteTarget) {
  return database.transaction(async (open) => {
    await requireManager(open, user, target);
    const invites = await open.sql(
      `select * from (select ${LISTED} from api.link_invites i where board_id = $1 or organization_id = $2) as listed
       where status <> 'revoked' order by "createdAt" desc limit 100`,
      columnsOf(target),
    );
    return { invites };
  });
}

interface StoredInvite {
  id: string;
  board_id: string | null;
  organization_id: string | null;
  email: string;
  state: InspectedLinkInvite['status'];
}

async function revoke({ database }: Cloud, user: CloudUser, { inviteId }: { inviteId: string }) {
  return database.transaction(async (open) => {
    const [found] = await open.sql<StoredInvite & Record<string, unknown>>(
      'select *, internal.invite_state(status, expires_at) as state from api.link_invites where id = $1',
      [inviteId],
    );
    if (!found) throw refuse('link_invite_not_found', 404);
    await requireManager(open, user, targetOf(found));
    await open.sql(`update api.link_invites set status = 'revoked' where id = $1 and status = 'pending'`, [inviteId]);
    await open.sql(
      `update organization_invites set status = 'revoked', updated_at = now()
       where organization_id = $1 and email = $2 and status = 'pending'`,
      [found.organization_id, found.email],
    );
    return {};
  });
}

const FIND = `select i.*, coalesce(b.name, o.name) as name, internal.public_name(coalesce(nullif(p.display_name, ''), u.email)) as invited_by_name,
    i.email = internal.confirmed_email($2) as is_own, i.expires_at as "expiresAt",
    exists (select from board_memberships where board_id = i.board_id and member_user_id = $2 and status = 'active')
      or exists (select from organization_members where organization_id = i.organization_id and user_id = $2) as has_access,
    ${STATE} as state
  from api.link_invites i left join boards b on b.id = i.board_id left join organizations o on o.id = i.organization_id
  join auth.users u on u.id = i.invited_by left join profiles p on p.id = u.id
  where i.token_sha256 = $1`;

async function find({ sql }: Queries, user: CloudUser, secret: string) {
  const [found] = await sql<
    StoredInvite & {
      name: string;
      invited_by_name: string;
      is_own: boolean;
      has_access: boolean;
      expiresAt: string;
    } & Record<string, unknown>
  >(FIND, [sha256(secret), user.id]);
  if (!found) throw refuse('link_invite_not_found', 404);
  return found;
}

async function inspect({ database }: Cloud, user: CloudUser, { token: secret }: z.infer<typeof token>) {
  const found = await find(database, user, secret);
  const invite: InspectedLinkInvite = {
    target: targetOf(found),
    // It may have been renamed since, for example to the name of a client.
    name: found.state === 'pending' || found.has_access ? found.name : '',
    invitedBy: found.invited_by_name,
    email: found.email,
    isForThisAccount: found.is_own,
    status: found.state,
    expiresAt: found.expiresAt,
  };
  return { invite };
}

/**
 * Accepts an invitation. Only the account with the invited address may do this, so a forwarded link gives no access.
 */
async function accept(cloud: Cloud, user: CloudUser, { token: secret }: z.infer<typeof token>) {
  const found = await find(cloud.database, user, secret);
  if (!found.is_own) throw refuse('link_invite_other_account');
  const target = targetOf(found);
  // The request was repeated, or the link was opened again.
  if (found.state === 'accepted' && found.has_access) return { target };
  if (found.state !== 'pending') throw refuse(`link_invite_${found.state}`);
  if (target.targetKind === 'team') await acceptInvite(cloud, user, target);
  await cloud.database.transaction(async ({ sql }) => {
    // Lock the board first, in the same order as the owner's changes do, to prevent a deadlock.
    if (target.targetKind === 'board') await sql('select from boards where id = $1 for update', [target.boardId]);
    const [taken] = await sql(
      `update api.link_invites set status = 'accepted' where id = $1 and status = 'pending' returning 1`,
      [found.id],
    );
    if (!taken) throw refuse('link_invite_revoked');
    if (target.targetKind === 'team') return;
    const [{ mode } = { mode: '' }] = await sql<{ mode: string }>('select internal.sharing_mode($1) as mode', [
      target.boardId,
    ]);
    if (mode !== 'shared') throw refuse('link_invite_sharing_disabled');
    await sql(`select internal.join_board($1, $2, 'reviewer', $3)`, [target.boardId, user.id, found.id]);
  });
  return { target };
}

/** Returns the name of the board or team. Throws a refusal if the user doesn't manage it. */
async function requireManager(database: Queries, user: CloudUser, target: LinkInviteTarget): Promise<string> {
  if (target.targetKind === 'team') {
    await requireRole(database, { organizationId: target.organizationId, userId: user.id, lowest: 'admin' });
  }
  const [found] = await database.sql<{ name: string }>(
    `select name from boards where id = $1 and user_id = $3 and deleted_at is null
     union all select name from organizations where id = $2`,
    [...columnsOf(target), user.id],
  );
  if (!found) throw refuse('link_invite_target_not_found', 404);
  return found.name;
}

async function requireNotMember({ sql }: Queries, boardId: string, email: string): Promise<void> {
  const [known] = await sql(
    `select from auth.users u where u.email = $2 and (exists (select from boards b where b.id = $1 and b.user_id = u.id)
       or exists (select from board_memberships m where m.board_id = $1 and m.member_user_id = u.id and m.status = 'active'))`,
    [boardId, email],
  );
  if (known) throw refuse('link_invite_member_exists');
}

function columnsOf(target: LinkInviteTarget): [string | null, string | null] {
  return target.targetKind === 'board' ? [target.boardId, null] : [null, target.organizationId];
}

function targetOf({ board_id, organization_id }: Pick<StoredInvite, 'board_id' | 'organization_id'>): LinkInviteTarget {
  if (board_id) return { targetKind: 'board', boardId: board_id };
  return { targetKind: 'team', organizationId: organization_id ?? '' };
}
