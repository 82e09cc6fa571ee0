/** People outside of a team who may edit one of its projects. The team's owner and admins manage them. */
import type {
  TeamExternalAccess,
  TeamExternalInvitation,
} from '../../../../src/shared/channels/teamExternalEditors.ts';
import type { Cloud, CloudUser } from '../../../contract.ts';
import { endLostConnections } from '../../collaboration/index.ts';
import { type Queries, refusal, runOnce } from './commands.ts';
import { boardInvitationMail, sendInvitationMail } from './mails.ts';

interface OfAccess {
  /**
   * One id serves both stages: respond stores the editor under the id of the accepted invitation.
   * That is why revokeEditor can take the id of either.
   */
  accessId: string;
  requestId: string;
}

/**
 * Invitations store an email address and no account, so the inbox matches them by the address that
 * internal.confirmed_email returns for the user. The inner joins drop invitations to deleted
 * projects, while the left join keeps those whose inviter has no profile. The id as second sort
 * key keeps the order stable when two were created at the same time.
 */
export async function listInbox({ database }: Cloud, { id }: CloudUser): Promise<TeamExternalInvitation[]> {
  return database.sql<TeamExternalInvitation & Record<string, unknown>>(
    `select i.id as "accessId", b.id as "boardId", b.name as "boardName", o.name as "organizationName",
       internal.public_name(p.display_name) as "invitedByName", i.created_at as "createdAt", i.expires_at as "expiresAt"
     from board_external_invites i join boards b on b.id = i.board_id and b.deleted_at is null
       join projects_v2 w on w.id = b.real_project_id join organizations o on o.id = w.org_id
       left join profiles p on p.id = i.invited_by
     where i.email = internal.confirmed_email($1) and internal.invite_state(i.status, i.expires_at) = 'pending'
     order by i.created_at, i.id`,
    [id],
  );
}

export async function listBoardAccess({ database }: Cloud, { id }: CloudUser, boardId: string) {
  // Comes before the list is read, because it throws for people outside of the team. Team members
  // who can't manage editors still get the list, with canManage false.
  const { canManage } = await readRights(database, boardId, id);
  // The second half of the union has no account yet, so userId and displayName are null there, and
  // active editors have no expiresAt.
  const access = await database.sql<TeamExternalAccess & Record<string, unknown>>(
    `select e.id as "accessId", 'active' as status, e.user_id as "userId", internal.label(p.display_name, 120) as "displayName",
       u.email, e.created_at as "createdAt", null as "expiresAt"
     from board_external_editors e join auth.users u on u.id = e.user_id left join profiles p on p.id = e.user_id
     where e.board_id = $1
     union all
     select id, 'pending', null, null, email, created_at, expires_at from board_external_invites
     where board_id = $1 and internal.invite_state(status, expires_at) = 'pending'
     order by "createdAt", "accessId"`,
    [boardId],
  );
  return { boardId, canManage, access };
}

export async function inviteEditor(
  cloud: Cloud,
  { id: userId }: CloudUser,
  command: { boardId: string; email: string; requestId: string },
) {
  const { boardId, email } = command;
  // The board's name is taken out of the receipt because only the mail needs it; the response
  // leaves it out.
  const { boardName, ...receipt } = await runOnce(cloud, {
    userId,
    action: 'external-invite',
    command,
    allow: (database) => requireManager(database, boardId, userId),
    async run({ sql }) {
      const [known] = await sql(
        'select from internal.board_members($1) m join auth.users u on u.id = m.account where u.email = $2',
        [boardId, email],
      );
      // The query selects no columns, so a match is an empty object, which still counts as true
      // here.
      if (known) throw refusal('team_member_exists');
      // A second invitation to the same address renews the first one.
      const [sent] = await sql<{ id: string; name: string }>(
        `insert into board_external_invites (board_id, email, invited_by) values ($1, $2, $3)
         on conflict (board_id, email) where status = 'pending' do update set invited_by = excluded.invited_by,
           expires_at = excluded.expires_at, updated_at = now()
         returning id, (select name from boards where id = $1)`,
        [boardId, email, userId],
      );
      return { accessId: sent?.id ?? '', boardId, boardName: sent?.name ?? '' };
    },
  });
  // Sent after the transaction, so a refused command sends nothing. A repeated request skips the
  // mail, but inviting the same address with a new requestId sends another one.
  if (!receipt.replay) await sendInvitationMail(cloud, boardInvitationMail(email, boardName));
  return receipt;
}

export function respond(cloud: Cloud, { id: userId }: CloudUser, command: OfAccess & { accept: boolean }) {
  const { accessId, accept } = command;
  // There is no allow step, because the right to answer comes from the invitation itself, which
  // run looks up by the user's address. A repeated request must not reach that lookup: the
  // invitation is no longer pending by then, so it would be refused.
  return runOnce(cloud, {
    userId,
    action: 'external-respond',
    command,
    async run({ sql }) {
      // Locks only the invitation, which is the row that revokeEditor locks too, so accepting and
      // revoking it happen one after the other.
      const [invitation] = await sql<{ board_id: string; role: string | null }>(
        `select i.board_id, internal.board_role(b.id, $2) as role
         from board_external_invites i join boards b on b.id = i.board_id and b.deleted_at is null
         where i.id = $1 and i.email = internal.confirmed_email($2)
           and internal.invite_state(i.status, i.expires_at) = 'pending' for update of i`,
        [accessId, userId],
      );
      // The refusal is the same for an unknown id, another person's invitation, an expired one and
      // a deleted project, so it doesn't reveal which applies.
      if (!invitation) throw refusal('team_invite_not_found');
      // Someone who already has a role on the board can't become an external editor as well, but
      // can still decline.
      if (accept && invitation.role) throw refusal('team_member_exists');
      const status: 'accepted' | 'declined' = accept ? 'accepted' : 'declined';
      await endInvite({ sql }, accessId, status);
      if (accept) {
        await sql('insert into board_external_editors (id, board_id, user_id) values ($1, $2, $3)', [
          accessId,
          invitation.board_id,
          userId,
        ]);
      }
      return { accessId, boardId: invitation.board_id, status };
    },
  });
}

/** Ends an editor's access or an invitation. Editors may also end their own access. */
export async function revokeEditor(cloud: Cloud, { id: userId }: CloudUser, command: OfAccess) {
  const { accessId } = command;
  const receipt = await runOnce(cloud, {
    userId,
    action: 'external-revoke',
    command,
    // The rights are checked in here instead of in allow, because the board is known only after
    // the access has been found, and editors who leave by themselves need no management rights.
    async run(database) {
      // The person may be accepting the invitation at the same moment, and would otherwise keep the access.
      await database.sql('select from board_external_invites where id = $1 for update', [accessId]);
      // Finds either an editor or an open invitation. It looks at the stored status and not at
      // expires_at, so an invitation past its expiry can still be revoked while its status is
      // pending.
      const [access] = await database.sql<{ board_id: string; user_id: string | null }>(
        `select board_id, user_id from board_external_editors where id = $1
         union all select board_id, null from board_external_invites where id = $1 and status = 'pending'`,
        [accessId],
      );
      if (!access) throw refusal('team_external_access_not_found');
      // For an invitation user_id is null, which never equals userId, so only managers can revoke
      // it. The invited person declines through respond instead.
      if (access.user_id !== userId) {
        await requireManager(database, access.board_id, userId);
        // Otherwise, an unanswered invitation to the team would bring the editor back.
        await database.sql(
          `update organization_invites i set status = 'revoked', updated_at = now()
           from board_external_editors e join auth.users u on u.id = e.user_id
             join boards b on b.id = e.board_id join projects_v2 w on w.id = b.real_project_id
           where e.id = $1 and i.organization_id = w.org_id and i.email = u.email and i.status = 'pending'`,
          [accessId],
        );
      }
      // Must come after the update above, which finds the person's address through this row. For
      // an open invitation it deletes nothing.
      await database.sql('delete from board_external_editors where id = $1', [accessId]);
      // Also marks the already accepted invitation of an editor as revoked, since both share the
      // id.
      await endInvite(database, accessId, 'revoked');
      return { accessId, boardId: access.board_id };
    },
  });
  // Runs after the transaction, when the removal is in effect. It also runs for a repeated
  // request, so a retry makes up for a first attempt that stopped before this step.
  await endLostConnections(cloud);
  return receipt;
}

async function requireManager(database: Queries, boardId: string, userId: string): Promise<void> {
  const { canManage } = await readRights(database, boardId, userId);
  if (!canManage) throw refusal('team_permission_denied');
}

/**
 * Returns whether the user may manage editors. Throws a refusal for people outside of the team, who must not see the
 * other editors.
 */
async function readRights({ sql }: Queries, boardId: string, userId: string): Promise<{ canManage: boolean }> {
  const [rights] = await sql<{ role: string; authority_kind: string }>('select * from internal.team_rights($1, $2)', [
    boardId,
    userId,
  ]);
  // Without a row the kind is undefined, so a board without rights for this user gives the same
  // refusal as one where the user is an external editor.
  if (rights?.authority_kind !== 'team_member') throw refusal('team_board_not_found');
  // External editors are already refused above, so this leaves owners and admins with true and
  // ordinary members with false.
  return { canManage: rights.role !== 'editor' };
}

/**
 * Doesn't check the current status. Both callers lock the invitation and decide first.
 */
async function endInvite({ sql }: Queries, id: string, status: string): Promise<void> {
  await sql('update board_external_invites set status = $2, updated_at = now() where id = $1', [id, status]);
}
