/** Members of a team: invitations, roles, removal and the transfer of ownership. */
import type {
  AssignableTeamRole,
  TeamCandidate,
  TeamMembership,
  TeamRole,
} from '../../../../src/shared/channels/teamOrganization.ts';
import type { Cloud, CloudUser } from '../../../contract.ts';
import { endLostConnections, isPresent } from '../../collaboration/index.ts';
import { lockTeam, type Queries, refusal, requireRole, runOnce } from './commands.ts';
import { GENERAL_FOLDER_NAME } from './folders.ts';
import { invitationMail, ownershipMail, sendInvitationMail } from './mails.ts';

const MAX_CANDIDATES = 10;

interface InTeam {
  organizationId: string;
}

/**
 * Picks one page of a team's usage. To go on, the caller passes the id of the last entry it has as
 * usageBeforeId. The commands below leave both out when they read the membership after a change.
 */
interface UsageQuestion {
  usageOrganizationId?: string | undefined;
  usageBeforeId?: string | undefined;
}

/**
 * Gets the whole membership from one SQL function. The commands that change something call this
 * only after their transaction has ended, so their answer shows the stored state and also contains
 * what others have changed in the meantime.
 */
export async function readMembership(
  { database }: Cloud,
  { id }: CloudUser,
  { usageOrganizationId = undefined, usageBeforeId = undefined }: UsageQuestion = {},
): Promise<{ membership: TeamMembership }> {
  const [row] = await database.sql<{ membership: TeamMembership }>(
    'select internal.team_membership($1, $2, $3) as membership',
    [id, usageOrganizationId ?? null, usageBeforeId ?? null],
  );
  // Somebody without a team still gets a row, whose list of organizations is empty. A missing row
  // is therefore a failure, not an empty state.
  if (!row) throw new Error('The database answered no membership.');
  return row;
}

/**
 * Derives the three ids from the request id: the request "a1" gives org_a1, teamproj_a1 and
 * teamfolder_a1. The membership is read outside runOnce, so a repeated request gets the same
 * organizationId but the current membership.
 */
export async function createOrganization(cloud: Cloud, user: CloudUser, command: { requestId: string; name: string }) {
  const { organizationId } = await runOnce(cloud, {
    userId: user.id,
    action: 'create-organization',
    command,
    async run({ sql }) {
      const { requestId, name } = command;
      const [organization, project, folder] = [`org_${requestId}`, `teamproj_${requestId}`, `teamfolder_${requestId}`];
      // A conflict gives an empty result here. A unique violation would instead raise a database
      // error, and PostgreSQL would reject all further statements of the transaction.
      const created = await sql(
        'insert into organizations (id, name, created_by) values ($1, $2, $3) on conflict do nothing returning 1',
        [organization, name, user.id],
      );
      // Another account has already used this request id.
      if (!created.length) throw refusal('team_request_reused');
      await sql(
        `insert into projects_v2 (id, org_id, scope_type, visibility, name, created_by)
         values ($1, $2, 'team', 'team', 'Team Workspace', $3)`,
        [project, organization, user.id],
      );
      // The default folder can't be deleted later, and takes over the boards of folders that are
      // deleted.
      await sql('insert into board_folders (id, project_id, name, is_default) values ($1, $2, $3, true)', [
        folder,
        project,
        GENERAL_FOLDER_NAME,
      ]);
      // The column created_by gives no rights. Roles are read from this table, so without this row
      // the creator couldn't manage the new team.
      await sql(`insert into organization_members (organization_id, user_id, role) values ($1, $2, 'owner')`, [
        organization,
        user.id,
      ]);
      return { organizationId: organization };
    },
  });
  return { organizationId, ...(await readMembership(cloud, user)) };
}

export function renameOrganization(cloud: Cloud, user: CloudUser, { organizationId, name }: InTeam & { name: string }) {
  return changePeople(cloud, user, { organizationId, lowest: 'admin' }, async ({ sql }) => {
    await sql('update organizations set name = $2 where id = $1', [organizationId, name]);
  });
}

/**
 * Admins only, because the result contains email addresses. Membership is tested before
 * invitations, so a member never shows up as 'pending'. An invitation whose status is still
 * 'pending' but which has expired counts as 'available', since invite would send a new email for
 * it.
 */
export function searchPeople(
  { database }: Cloud,
  { id: userId }: CloudUser,
  { organizationId, query }: InTeam & { query: string },
): Promise<TeamCandidate[]> {
  return database.transaction(async (open) => {
    await requireRole(open, { organizationId, userId, lowest: 'admin' });
    return open.sql<TeamCandidate & Record<string, unknown>>(
      `select user_id as "userId", display_name as "displayName", email, case
         when exists (select from organization_members m where m.organization_id = $3 and m.user_id = found.user_id) then 'member'
         when exists (select from organization_invites i where i.organization_id = $3 and i.email = found.email
           and internal.invite_state(i.status, i.expires_at) = 'pending') then 'pending'
         else 'available' end as availability
       from internal.find_people($1, $2, $4) as found`,
      [query, userId, organizationId, MAX_CANDIDATES],
    );
  });
}

/**
 * Exactly one of the two is set. Declaring the other as undefined lets the compiler conclude that
 * targetUserId is a string once email is missing.
 */
type Invitee = { email: string; targetUserId?: undefined } | { email?: undefined; targetUserId: string };

/**
 * Passing null as writeMail stores the invitation without an email. The insert doesn't name
 * expires_at, so excluded.expires_at is the column's default, and a renewed invitation runs for
 * the full period again.
 */
export async function invite(
  cloud: Cloud,
  user: CloudUser,
  { organizationId, role, ...invitee }: InTeam & { role: AssignableTeamRole } & Invitee,
  writeMail: typeof invitationMail | null = invitationMail,
) {
  // Filled inside the transaction but sent after it. Nobody gets an email about an invitation that
  // was rolled back, and a slow mail server doesn't keep the transaction open.
  let mail: Parameters<Cloud['sendMail']>[0] | null = null;
  const answer = await changePeople(cloud, user, { organizationId, lowest: 'admin' }, async (database) => {
    // An address given directly needs no account yet. An account id must lead to a confirmed
    // address, otherwise the request is refused.
    const email = invitee.email ?? (await confirmedEmail(database, invitee.targetUserId));
    if (!email) throw refusal('team_invitee_unavailable');
    // Member rows hold no address, so the comparison goes through auth.users. A select without
    // columns still returns a row for each match, which is enough for the check.
    const [known] = await database.sql(
      `select from organization_members m join auth.users u on u.id = m.user_id where m.organization_id = $1 and u.email = $2`,
      [organizationId, email],
    );
    if (known) throw refusal('team_member_exists');
    // A second invitation to the same address renews the first one with the new role. It sends another email only if the
    // first one had expired. The subquery still sees the row as it was before this statement.
    const [sent] = await database.sql<{ name: string; is_new: boolean }>(
      `insert into organization_invites as i (organization_id, email, role, invited_by) values ($1, $2, $3, $4)
       on conflict (organization_id, email) where status = 'pending' do update set role = excluded.role,
         invited_by = excluded.invited_by, expires_at = excluded.expires_at, updated_at = now()
       returning (select name from organizations where id = $1), not exists (select from organization_invites earlier
         where earlier.id = i.id and internal.invite_state(earlier.status, earlier.expires_at) = 'pending') as is_new`,
      [organizationId, email, role, user.id],
    );
    // A new invitation finds no earlier row, so is_new is true. Repeated while valid, it finds the
    // pending row and is_new is false. Repeated after expiry, the earlier row no longer counts as
    // pending and is_new is true again.
    if (sent?.is_new && writeMail) mail = writeMail(email, sent.name);
  });
  if (mail) await sendInvitationMail(cloud, mail);
  return answer;
}

/**
 * Adds the account to the team. If it was an external editor, that access ends, because members have all its rights.
 */
export async function acceptInvite(cloud: Cloud, user: CloudUser, { organizationId }: InTeam) {
  // Doesn't go through changePeople, because the person has no role in the team yet and
  // requireRole would refuse.
  await cloud.database.transaction(async (database) => {
    // revoke takes the same lock before it reads the invitation. Without it, an invitation could
    // be cancelled between the check and the insert below, and the person would join all the same.
    await lockTeam(database, organizationId);
    const [member] = await database.sql(
      'select from organization_members where organization_id = $1 and user_id = $2',
      [organizationId, user.id],
    );
    // The same request again after a lost answer ends as a success instead of looking for an
    // invitation that is already used.
    if (member) return;
    // The role comes from the function and not from the stored invitation, because the two can
    // differ: an admin invitation from somebody who is now an editor lets the person join as an
    // editor.
    const [invitation] = await database.sql<{ id: string; role: string }>(
      'select id, role from internal.team_invites_of($1) where organization_id = $2',
      [user.id, organizationId],
    );
    if (!invitation) throw refusal('team_invite_not_found');
    // Follows each board to its project and on to the team, so external access to projects of
    // other teams stays.
    const accesses = await database.sql<{ board_id: string }>(
      `select board_id from board_external_editors e join boards b on b.id = e.board_id
         join projects_v2 w on w.id = b.real_project_id where e.user_id = $1 and w.org_id = $2`,
      [user.id, organizationId],
    );
    const boardIds = accesses.map(({ board_id }) => board_id);
    // Checked before anything is written. One board on which the person is present is enough to
    // refuse, and without any external access the list is empty and the check passes.
    if (boardIds.some((boardId) => isPresent(cloud, user.id, boardId))) {
      throw refusal('team_invite_board_close_required');
    }
    await database.sql('delete from board_external_editors where user_id = $1 and board_id = any ($2)', [
      user.id,
      boardIds,
    ]);
    await database.sql('insert into organization_members (organization_id, user_id, role) values ($1, $2, $3)', [
      organizationId,
      user.id,
      invitation.role,
    ]);
    // In the same transaction as the insert, so the invitation is used up exactly if the
    // membership exists.
    await endInvite(database, invitation.id, 'accepted');
    // Otherwise, invitations to single projects of the team would stay in the inbox, where they can't be accepted.
    await database.sql(
      `update board_external_invites i set status = 'revoked', updated_at = now()
       from boards b join projects_v2 w on w.id = b.real_project_id
       where b.id = i.board_id and w.org_id = $2 and i.email = internal.confirmed_email($1) and i.status = 'pending'`,
      [user.id, organizationId],
    );
  });
  return readMembership(cloud, user);
}

export function changeRole(
  cloud: Cloud,
  user: CloudUser,
  { organizationId, targetUserId, role }: InTeam & { targetUserId: string; role: AssignableTeamRole },
) {
  return changePeople(cloud, user, { organizationId, lowest: 'admin' }, async (database) => {
    // Without this check, the update would match no row for a stranger and still be reported as a
    // success. The owner's role is fixed even for the owner, so that the team keeps one. Ownership
    // moves only through acceptOwnerTransfer.
    const currentRole = await roleOf(database, organizationId, targetUserId);
    if (!currentRole) throw refusal('team_member_not_found');
    if (currentRole === 'owner') throw refusal('team_owner_fixed');
    await database.sql('update organization_members set role = $3 where organization_id = $1 and user_id = $2', [
      organizationId,
      targetUserId,
      role,
    ]);
  });
}

/** Removes a member or cancels an invitation. Everybody may end their own membership or invitation. */
export async function revoke(
  cloud: Cloud,
  user: CloudUser,
  { organizationId, targetUserId: target }: InTeam & { targetUserId: string },
) {
  await cloud.database.transaction(async (database) => {
    // The person may be accepting the invitation at the same moment.
    await lockTeam(database, organizationId);
    // The target is either the id of an invitation or that of a user. The invitations are asked
    // first, and without a match the target is taken as a member.
    const [invitation] = await database.sql<{ is_own: boolean }>(
      `select email = internal.confirmed_email($3) as is_own from organization_invites
       where id = $1 and organization_id = $2 and status = 'pending'`,
      [target, organizationId, user.id],
    );
    // Must come before requireRole, because an invited person has no role in the team and would be
    // refused. The return only ends the transaction's callback, so the steps after the transaction
    // still run.
    if (invitation?.is_own) return endInvite(database, target, 'declined');
    // Leaving the team needs only the role 'editor'. Removing somebody else or cancelling their
    // invitation needs 'admin'.
    const lowest = target === user.id ? 'editor' : 'admin';
    await requireRole(database, { organizationId, userId: user.id, lowest });
    if (invitation) return endInvite(database, target, 'revoked');
    const currentRole = await roleOf(database, organizationId, target);
    if (!currentRole) throw refusal('team_member_not_found');
    // Owners can't leave either. They have to hand over the team first.
    if (currentRole === 'owner') throw refusal('team_owner_fixed');
    await database.sql('delete from organization_members where organization_id = $1 and user_id = $2', [
      organizationId,
      target,
    ]);
    // An offer left pending would become acceptable again if the person joined the team later.
    // Offers to other members stay.
    await cancelTransfer(database, organizationId, target);
  });
  // Comes after the transaction, so that it works with the membership as it is without the removed
  // person.
  await endLostConnections(cloud);
  return readMembership(cloud, user);
}

/**
 * The request id is also the id of the stored transfer, which is how cancelling and accepting find
 * it.
 */
interface Transfer extends InTeam {
  requestId: string;
}

export async function requestOwnerTransfer(
  cloud: Cloud,
  user: CloudUser,
  command: Transfer & { targetUserId: string },
) {
  const { organizationId, requestId, targetUserId } = command;
  let mail: Parameters<Cloud['sendMail']>[0] | null = null;
  const answer = await changePeople(cloud, user, { organizationId, lowest: 'owner' }, async (database) => {
    const currentRole = await roleOf(database, organizationId, targetUserId);
    if (!currentRole) throw refusal('team_member_not_found');
    if (currentRole === 'owner') throw refusal('team_owner_fixed');
    // The same id for the same team and person is a repetition and changes nothing, whatever has
    // become of the transfer since. The same id for anything else is refused.
    const [known] = await database.sql<{ is_same: boolean }>(
      'select organization_id = $2 and target_user_id = $3 as is_same from organization_owner_transfers where id = $1',
      [requestId, organizationId, targetUserId],
    );
    if (known?.is_same) return;
    if (known) throw refusal('team_request_reused');
    // The owner may offer it again after a lost answer, which must not send a second email.
    const [open] = await database.sql(
      `select from organization_owner_transfers where organization_id = $1 and target_user_id = $2 and status = 'pending'`,
      [organizationId, targetUserId],
    );
    if (open) return;
    // Cancelled before the insert, so a team has at most one pending offer: offering the team to
    // Jun ends the offer to Mina.
    await cancelTransfer(database, organizationId);
    const [team] = await database.sql<{ name: string }>(
      `insert into organization_owner_transfers (id, organization_id, target_user_id, requested_by) values ($1, $2, $3, $4)
       returning (select name from organizations where id = $2)`,
      [requestId, organizationId, targetUserId, user.id],
    );
    // Without a confirmed address the offer is still stored, only without an email.
    const email = await confirmedEmail(database, targetUserId);
    if (email && team) mail = ownershipMail(email, team.name);
  });
  if (mail) await sendInvitationMail(cloud, mail);
  return answer;
}

export function cancelOwnerTransfer(cloud: Cloud, user: CloudUser, { organizationId, requestId }: Transfer) {
  // Any member may get this far, because the person asked can have any role. The next check
  // narrows it to the owner, who withdraws the offer, and that person, who declines it.
  return changePeople(cloud, user, { organizationId, lowest: 'editor' }, async (database, role) => {
    const transfer = await findTransfer(database, { organizationId, requestId });
    if (role !== 'owner' && transfer.target_user_id !== user.id) throw refusal('team_permission_denied');
    // An accepted transfer can't be undone here. One that is already cancelled passes, and the
    // update then matches nothing, so cancelling twice succeeds.
    if (transfer.status === 'accepted') throw refusal('team_transfer_not_found');
    // The owner may have replaced this transfer by one to somebody else, which stays pending.
    await database.sql(
      `update organization_owner_transfers set status = 'cancelled', updated_at = now() where id = $1 and status = 'pending'`,
      [requestId],
    );
  });
}

/** Transfers the ownership. The former owner becomes an admin. */
export function acceptOwnerTransfer(cloud: Cloud, user: CloudUser, { organizationId, requestId }: Transfer) {
  return changePeople(cloud, user, { organizationId, lowest: 'editor' }, async ({ sql }, role) => {
    const transfer = await findTransfer({ sql }, { organizationId, requestId });
    if (transfer.target_user_id !== user.id) throw refusal('team_permission_denied');
    // Accepting again after a lost answer succeeds only while the person still is the owner. If
    // the team has been handed on since, the next check refuses.
    if (transfer.status === 'accepted' && role === 'owner') return;
    if (transfer.status !== 'pending') throw refusal('team_transfer_not_found');
    // One statement changes both rows, so there is no moment with two owners or none. If A owns
    // the team and editor B accepts, B becomes 'owner' and A 'admin', while the other members
    // don't match.
    await sql(
      `update organization_members set role = case when user_id = $2 then 'owner' else 'admin' end
       where organization_id = $1 and (user_id = $2 or role = 'owner')`,
      [organizationId, user.id],
    );
    await sql(`update organization_owner_transfers set status = 'accepted', updated_at = now() where id = $1`, [
      requestId,
    ]);
  });
}

/** Runs a change and returns the account's teams afterwards. */
async function changePeople(
  cloud: Cloud,
  user: CloudUser,
  { organizationId, lowest }: InTeam & { lowest: TeamRole },
  change: (database: Queries, role: TeamRole) => Promise<void>,
) {
  // The role is checked in the transaction that makes the change, and a refusal thrown by either
  // step rolls everything back.
  await cloud.database.transaction(async (database) => {
    const role = await requireRole(database, { organizationId, userId: user.id, lowest });
    await change(database, role);
  });
  return readMembership(cloud, user);
}

async function roleOf({ sql }: Queries, organizationId: string, userId: string): Promise<TeamRole | undefined> {
  const [member] = await sql<{ role: TeamRole }>(
    'select role from organization_members where organization_id = $1 and user_id = $2',
    [organizationId, userId],
  );
  return member?.role;
}

/**
 * Gives null both for an unknown account and for one without a confirmed address.
 */
async function confirmedEmail({ sql }: Queries, userId: string): Promise<string | null> {
  const [account] = await sql<{ email: string | null }>('select internal.confirmed_email($1) as email', [userId]);
  return account?.email ?? null;
}

/**
 * Doesn't check the current status. Both callers have found the invitation open while holding the
 * lock of the team.
 */
async function endInvite({ sql }: Queries, id: string, status: 'accepted' | 'declined' | 'revoked'): Promise<void> {
  await sql('update organization_invites set status = $2, updated_at = now() where id = $1', [id, status]);
}

/**
 * The team is part of the condition, so a role in one team gives no access to the transfer of
 * another. Transfers of any status are returned, and the callers decide which they accept.
 */
async function findTransfer({ sql }: Queries, { organizationId, requestId }: Transfer) {
  const [transfer] = await sql<{ target_user_id: string; status: 'pending' | 'accepted' | 'cancelled' }>(
    'select target_user_id, status from organization_owner_transfers where id = $1 and organization_id = $2',
    [requestId, organizationId],
  );
  if (!transfer) throw refusal('team_transfer_not_found');
  return transfer;
}

/** Cancels the pending transfer of a team, optionally only if it is for the given person. */
async function cancelTransfer({ sql }: Queries, organizationId: string, targetUserId: string | null = null) {
  // Without a person, coalesce compares the column with itself, which holds for every pending
  // transfer of the team.
  await sql(
    `update organization_owner_transfers set status = 'cancelled', updated_at = now()
     where organization_id = $1 and status = 'pending' and target_user_id = coalesce($2, target_user_id)`,
    [organizationId, targetUserId],
  );
}
