/**
 * Invitations to a folder and the memberships that result from them. Every change names the membership as the window
 * has seen it.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import type {
  ProjectInviteReceipt,
  ProjectInviteResponseReceipt,
  ProjectLeaveReceipt,
  ProjectRevokeReceipt,
  ProjectRoleReceipt,
} from '../../../../shared/channels/projectShare.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { folderRules as rules } from './folderShareRules.ts';
import { each, rule } from './shareRules.ts';

/**
 * Taken out of the rules because nearly every form below uses them. Where same wraps a rule, the
 * answer must repeat a value that is already known.
 */
const { none, same, projectId, inviteId, stateVersion, role, expiry } = rules;
/**
 * Names one exact state of a membership: the invitation it came from and its version. Leaving and
 * changing a role both need all three values. Revoking has its own form, because there the values
 * can be null.
 */
const membership = z.object({ projectId, expectedSourceInviteId: inviteId, expectedStateVersion: stateVersion });

/**
 * Checks the input, calls the database function, and then checks the answer against the form for
 * its status, so a receipt about another folder or user is never returned. The other changes in
 * this module work the same way.
 */
export async function createInvite(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ProjectInviteReceipt> {
  const invitation = z.object({
    projectId,
    inviteeUserId: rules.anybodyBut(actor, 'project_share_candidate_id_invalid'),
    role,
    requestId: rules.requestId,
    expiresAt: expiry,
  });
  // Input is checked before the call, so an invalid invitation sends nothing. The actor cannot
  // invite themselves.
  const asked = rules.read(invitation, input);
  const answer = await rules.call(client, 'create_project_invite', {
    p_project_id: asked.projectId,
    p_invitee_user_id: asked.inviteeUserId,
    p_role: asked.role,
    p_expires_at: asked.expiresAt,
    p_request_id: asked.requestId,
  });
  const form = z.object({ project_id: same(projectId, asked.projectId) });
  const invitee_user_id = same(rules.userId, asked.inviteeUserId);
  // Used for the statuses that come without an invitation, so the receipt cannot carry a leftover
  // id, role or expiry.
  const empty = { invite_id: none, role: none, expires_at: none };
  // The caller's request id becomes the invitation's id, which is why invite_id must equal it.
  // Repeating a request with the same id can therefore report what became of the first one, such
  // as 'accepted' or 'expired'. For 'member' only the invitee is confirmed, and for the last two
  // statuses not even that.
  const row = rules.change(answer, {
    ...each(
      ['accepted', 'declined', 'expired', 'pending', 'revoked'],
      form.extend({
        invitee_user_id,
        role,
        expires_at: same(expiry, asked.expiresAt),
        invite_id: same(inviteId, asked.requestId),
      }),
    ),
    member: form.extend({ invitee_user_id, ...empty }),
    ...each(['project_not_found', 'invitee_unavailable'], form.extend({ invitee_user_id: none, ...empty })),
  });
  return {
    status: row.status,
    inviteId: row.invite_id,
    projectId: asked.projectId,
    inviteeUserId: row.invitee_user_id,
    role: row.role,
    expiresAt: row.expires_at,
  };
}

/**
 * The actor is the invited user. The input names only the invitation, so the folder and its owner
 * are learned from the answer.
 */
export async function respondInvite(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ProjectInviteResponseReceipt> {
  const response = z.object({ inviteId, accept: rule(z.boolean(), 'project_share_response_invalid') });
  const asked = rules.read(response, input);
  const parameters = { p_invite_id: asked.inviteId, p_accept: asked.accept };
  const answer = await rules.call(client, 'respond_project_invite', parameters);
  const form = z.object({ invite_id: same(inviteId, asked.inviteId), member_user_id: same(rules.userId, actor) });
  // Nobody can be invited to their own folder, so an answer that names the actor as the owner is
  // refused.
  const owner_user_id = rules.anybodyBut(actor, 'project_share_response_scope_invalid');
  const found = form.extend({ project_id: projectId, owner_user_id });
  // Only 'accepted' and 'already_member' must carry a version, because only they leave a
  // membership that later changes can name. With 'access_revoked' the version may be null, and the
  // role is always null. An unknown invitation reveals neither folder nor owner.
  const row = rules.change(answer, {
    invite_not_found: form.extend({ project_id: none, owner_user_id: none, role: none, state_version: none }),
    ...each(['accepted', 'already_member'], found.extend({ role, state_version: stateVersion })),
    access_revoked: found.extend({ role: none, state_version: rules.stateVersionOrNull }),
    ...each(['declined', 'expired', 'revoked'], found.extend({ role, state_version: none })),
  });
  return {
    status: row.status,
    inviteId: asked.inviteId,
    projectId: row.project_id,
    ownerUserId: row.owner_user_id,
    memberUserId: actor,
    role: row.role,
    stateVersion: row.state_version,
  };
}

/**
 * Withdraws either a membership or a pending invitation. Which one is meant follows from the
 * expected values that are null, and exactly one of them has to be meant.
 */
export async function revokeAccess(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ProjectRevokeReceipt> {
  const target = z.object({
    projectId,
    targetUserId: rules.anybodyBut(actor, 'project_share_user_id_invalid'),
    expectedMembershipSourceInviteId: rules.inviteIdOrNull,
    expectedMembershipVersion: rules.stateVersionOrNull,
    expectedPendingInviteId: rules.inviteIdOrNull,
  });
  const asked = rules.read(target, input);
  const { expectedMembershipVersion: version, expectedPendingInviteId: pending } = asked;
  const isMembership = version !== null && asked.expectedMembershipSourceInviteId !== null;
  const isInvite = version === null && asked.expectedMembershipSourceInviteId === null && pending !== null;
  // The two flags cannot both be true, so equal flags mean that neither target is complete.
  // Version 3 without a source invitation is refused, and so is version 3 with its source and a
  // pending invitation as well. A pending id alone passes.
  if (isInvite === isMembership || (isMembership && pending)) throw codedError('project_share_revoke_target_invalid');
  const answer = await rules.call(client, 'revoke_project_access', {
    p_project_id: asked.projectId,
    p_target_user_id: asked.targetUserId,
    p_expected_membership_source_invite_id: asked.expectedMembershipSourceInviteId,
    p_expected_membership_version: version,
    p_expected_pending_invite_id: pending,
  });
  // Builds the part that all revoke answers share. The count must be exact: 1 when an invitation
  // was withdrawn, otherwise 0.
  const counted = (count: number) =>
    z.object({
      project_id: same(projectId, asked.projectId),
      member_user_id: same(rules.userId, asked.targetUserId),
      revoked_invite_count: rule(z.literal(count), rules.wrongReceipt.error),
    });
  // For statuses that leave no version to report.
  const gone = counted(0).extend({ state_version: none });
  // A successful revoke raises the version by exactly one, so expecting 3 must give 4. A conflict
  // on a membership returns the version that the server has now, while a conflict on an invitation
  // has none.
  const row = isMembership
    ? rules.change(answer, {
        revoked: counted(0).extend({ state_version: same(stateVersion, version + 1) }),
        conflict: counted(0).extend({ state_version: stateVersion }),
        ...each(['membership_not_found', 'project_not_found'], gone),
      })
    : rules.change(answer, {
        invite_revoked: counted(1).extend({ state_version: none }),
        ...each(['conflict', 'invite_not_found', 'project_not_found'], gone),
      });
  return {
    status: row.status,
    projectId: asked.projectId,
    targetUserId: asked.targetUserId,
    revokedInviteCount: row.revoked_invite_count,
    stateVersion: row.state_version,
  };
}

/**
 * The actor gives up their own membership, so the input has no user id and the answer must name
 * the actor as the member.
 */
export async function leaveAccess(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ProjectLeaveReceipt> {
  const asked = rules.read(membership, input);
  const answer = await rules.call(client, 'leave_project_access', {
    p_project_id: asked.projectId,
    p_expected_source_invite_id: asked.expectedSourceInviteId,
    p_expected_state_version: asked.expectedStateVersion,
  });
  const form = z.object({
    project_id: same(projectId, asked.projectId),
    member_user_id: same(rules.userId, actor),
  });
  // For the statuses where the actor really is a member, the owner must be somebody else.
  const owned = form.extend({ owner_user_id: rules.anybodyBut(actor) });
  // Leaving raises the version by one, as revoking does. With 'owner_cannot_leave' the owner must
  // be the actor, the opposite of the owned form. If nothing was found, the owner stays null.
  const row = rules.change(answer, {
    left: owned.extend({ state_version: same(stateVersion, asked.expectedStateVersion + 1) }),
    conflict: owned.extend({ state_version: stateVersion }),
    ...each(['membership_not_found', 'project_not_found'], form.extend({ owner_user_id: none, state_version: none })),
    owner_cannot_leave: form.extend({ owner_user_id: same(rules.userId, actor), state_version: none }),
  });
  return {
    status: row.status,
    projectId: asked.projectId,
    ownerUserId: row.owner_user_id,
    memberUserId: actor,
    stateVersion: row.state_version,
  };
}

/**
 * Changes the role of another member; the actor cannot choose themselves. The membership is named
 * by its source invitation and version, so a change based on an old view ends as 'conflict'.
 */
export async function updateMemberRole(
  client: SupabaseClient,
  actor: string,
  input: LooseRecord,
): Promise<ProjectRoleReceipt> {
  const targetUserId = rules.anybodyBut(actor, 'project_share_user_id_invalid');
  const asked = rules.read(membership.extend({ targetUserId, role }), input);
  const answer = await rules.call(client, 'update_project_member_role', {
    p_project_id: asked.projectId,
    p_target_user_id: asked.targetUserId,
    p_role: asked.role,
    p_expected_source_invite_id: asked.expectedSourceInviteId,
    p_expected_state_version: asked.expectedStateVersion,
  });
  const form = z.object({
    project_id: same(projectId, asked.projectId),
    member_user_id: same(rules.userId, asked.targetUserId),
  });
  // The version shows whether anything was written: from 3, 'updated' must report 4 and
  // 'unchanged' must still report 3. A conflict gives the current version but no role, so the role
  // has to be read again.
  const row = rules.change(answer, {
    updated: form.extend({ role, state_version: same(stateVersion, asked.expectedStateVersion + 1) }),
    unchanged: form.extend({ role, state_version: same(stateVersion, asked.expectedStateVersion) }),
    conflict: form.extend({ role: none, state_version: stateVersion }),
    ...each(['membership_not_found', 'project_not_found'], form.extend({ role: none, state_version: none })),
  });
  return {
    status: row.status,
    projectId: asked.projectId,
    targetUserId: asked.targetUserId,
    role: row.role,
    stateVersion: row.state_version,
  };
}
