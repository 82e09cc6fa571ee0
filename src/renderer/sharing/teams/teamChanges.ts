/** The team actions of the user, including their messages. */
import type { ResourceNamespaceMap } from 'i18next';
import type { TeamMember, TeamOrganization } from '../../../shared/channels/teamOrganization.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { boardSharing, projects, syncSupabaseProjects, teams } from '../../project/index.ts';
import { removeWithoutNotice } from '../../project/ownRemovals.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { addToast, confirm } from '../../ui/index.ts';
import { listBoardsWithGuestLinks } from '../links/guestLinks.ts';
import { closeTeamDialog, openTeamDialog, useTeamDialog } from './teamDialogState.ts';

type Refusal = keyof ResourceNamespaceMap['team']['refused'];

/** Codes that are missing here get a neutral text. */
const REFUSALS: Readonly<Record<string, Refusal>> = {
  team_invite_board_close_required: 'closeBoardsBeforeAccept',
  team_member_exists: 'exists',
  team_permission_denied: 'notAllowed',
  team_owner_fixed: 'notAllowed',
  team_name_invalid: 'name',
  team_organization_membership_input_invalid: 'name',
  team_invitee_unavailable: 'noAccount',
  team_change_pending: 'busy',
  team_not_found: 'changed',
  invite_not_found: 'changed',
  team_invite_not_found: 'changed',
  team_member_not_found: 'changed',
  team_transfer_not_found: 'changed',
  team_external_access_not_found: 'changed',
  team_board_not_found: 'changed',
  team_folder_not_found: 'changed',
  team_project_not_found: 'changed',
  team_board_stale: 'changed',
  team_request_reused: 'changed',
};

/** Returns the message for a rejected change. Load the "team" texts first. */
export function teamRefusalText(error: unknown): string {
  const code = codeOf(error) ?? messageOf(error);
  const refusal = Object.hasOwn(REFUSALS, code) && REFUSALS[code];
  return refusal ? i18n.t(`team:refused.${refusal}`) : commonFailureTextOr(error, i18n.t('team:refused.other'));
}

export function nameOfMember({ displayName, email }: Pick<TeamMember, 'displayName' | 'email'>): string {
  return displayName ?? email ?? i18n.t('team:usage.somebody');
}

/** Returns false if the change failed or another one is in progress, after showing the reason. */
export async function changeTeam(change: () => Promise<boolean>): Promise<boolean> {
  try {
    const isDone = await change();
    if (!isDone) addToast({ type: 'warning', message: i18n.t('team:refused.busy'), replaceKey: 'team-change' });
    return isDone;
  } catch (error) {
    console.warn('[teams] a change failed:', messageOf(error));
    addToast({ type: 'error', message: teamRefusalText(error), replaceKey: 'team-change' });
    return false;
  }
}

/**
 * Creates the team, then opens its folder and its settings, where people are invited. Returns an error text or null.
 */
export async function createTeam(name: string): Promise<string | null> {
  try {
    const organizationId = await teams.create(name);
    if (!organizationId) return i18n.t('team:refused.busy');
    await syncSupabaseProjects();
    addToast({ type: 'success', message: i18n.t('team:create.done', { name }) });
    // The user has closed the dialog in the meantime and works on something else.
    if (useTeamDialog.getState().shown?.kind !== 'new') return null;
    const folder = projects.store.getState().projects.find((one) => one.organizationId === organizationId);
    if (folder) openPage('home', { in: folder.id });
    openTeamDialog({ kind: 'settings', organizationId });
    return null;
  } catch (error) {
    console.warn('[teams] a team was not created:', messageOf(error));
    return teamRefusalText(error);
  }
}

export async function removeMember({ organizationId }: TeamOrganization, member: TeamMember): Promise<void> {
  // Admins see all guest links of the team. Clients use these links, too, so the server only revokes the edit links that
  // the removed person has created. An editor may have been an admin before.
  const mayKnowLinks = member.role === 'admin' || (await hasGuestLinks(organizationId));
  const isAgreed = await confirm({
    title: i18n.t('team:remove.question', { name: nameOfMember(member) }),
    message: [i18n.t('team:remove.detail'), mayKnowLinks && i18n.t('team:remove.linksStay')].filter(Boolean).join(' '),
    confirmLabel: i18n.t('team:remove.confirm'),
    danger: true,
  });
  if (isAgreed) await changeTeam(() => teams.remove(organizationId, member.userId));
}

/** Returns true if the links can't be read. */
async function hasGuestLinks(organizationId: string): Promise<boolean> {
  const boards = await listBoardsWithGuestLinks().catch(() => null);
  const folders = projects.store.getState().projects;
  return boards?.some(({ boardId }) => findBoard(folders, boardId)?.project.organizationId === organizationId) ?? true;
}

export async function offerOwnership({ organizationId }: TeamOrganization, member: TeamMember): Promise<void> {
  const name = nameOfMember(member);
  const isAgreed = await confirm({
    title: i18n.t('team:transfer.question', { name }),
    message: i18n.t('team:transfer.detail', { name }),
    confirmLabel: i18n.t('team:transfer.confirm'),
  });
  if (isAgreed) await changeTeam(() => teams.requestOwnerTransfer(organizationId, member.userId));
}

export async function leaveTeam({ organizationId, name }: TeamOrganization, userId: string): Promise<void> {
  const isAgreed = await confirm({
    title: i18n.t('team:leave.question', { name }),
    message: i18n.t('team:leave.detail'),
    confirmLabel: i18n.t('team:leave.confirm'),
    danger: true,
  });
  if (!isAgreed) return;
  const folders = projects.store.getState().projects.filter((folder) => folder.organizationId === organizationId);
  await Promise.all(folders.flatMap(({ boards }) => boards.map(({ id }) => boardSharing.saveOpenBoard(id))));
  const hasLeft = await removeWithoutNotice(organizationId, async () => {
    if (!(await changeTeam(() => teams.remove(organizationId, userId)))) return false;
    await syncSupabaseProjects();
    return true;
  });
  if (!hasLeft) return;
  closeTeamDialog();
  addToast({ message: i18n.t('team:leave.done', { name }) });
}
