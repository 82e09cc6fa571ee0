/**
 * Sends an email to people who are invited to a project or folder. Otherwise, those who don't have the program open
 * would miss the invitation, which expires after a week. The database procedures that create the invitations can't send
 * emails.
 */
import { uuid } from '../../../src/shared/records/shapes.ts';
import type { Cloud, ProcedureMiddleware, RouteFamily } from '../../contract.ts';
import { boardInvitationMail, folderInvitationMail, sendInvitationMail } from '../team/organizations/mails.ts';

const findProjectInvitee = ({ database }: Cloud, inviteId: string) =>
  database.sql<{ email: string; name: string }>(
    `select u.email, b.name from board_invites i join boards b on b.id = i.board_id join auth.users u on u.id = i.invitee_user_id
     where i.id = $1 and u.email is not null`,
    [inviteId],
  );

const findFolderInvitee = ({ database }: Cloud, inviteId: string) =>
  database.sql<{ email: string }>(
    `select u.email from project_invites i join auth.users u on u.id = i.invitee_user_id
     where i.id = $1 and u.email is not null`,
    [inviteId],
  );

export const family: RouteFamily = {
  name: 'invitation emails',
  routes: {},
  aroundProcedures: {
    create_board_invite: mailInvitee(findProjectInvitee, ({ email, name }) => boardInvitationMail(email, name)),
    create_project_invite: mailInvitee(findFolderInvitee, ({ email }) => folderInvitationMail(email)),
  },
};

/** A repeated request has the id of an invitation that exists already, and causes no second email. */
function mailInvitee<Invitee>(
  find: (cloud: Cloud, inviteId: string) => Promise<Invitee[]>,
  write: (invitee: Invitee) => Parameters<Cloud['sendMail']>[0],
): ProcedureMiddleware {
  return async ({ input }, run, cloud) => {
    const { data: inviteId } = uuid.safeParse(input.p_request_id);
    if (!inviteId || (await find(cloud, inviteId)).length) return run();
    const answer = await run();
    const [invitee] = await find(cloud, inviteId);
    if (invitee) await sendInvitationMail(cloud, write(invitee));
    return answer;
  };
}
