/** The actions of the sharing dialog, including their messages to the user. */

import type { BoardRecord } from '../../shared/board/records.ts';
import type { FolderMembership } from '../../shared/channels/projectShare.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import type { ProjectId } from '../../shared/ids.ts';
import { memberOf } from '../../shared/records/memberOf.ts';
import { invokeMain } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { holdWindowDuring } from '../platform/closing/holdWindowDuring.ts';
import { commonFailureTextOr } from '../platform/errors/commonFailures.ts';
import { isShared } from '../project/access/boardSharing.ts';
import { folderPeople, type ShareCandidate, type SharePerson, type ShareTarget } from '../project/access/people.ts';
import { boardSharing, projects } from '../project/index.ts';
import { removeWithoutNotice } from '../project/ownRemovals.ts';
import { findBoard } from '../project/state/projectsState.ts';
import { closeBoardTab } from '../project/tabs.ts';
import { addToast, askWhich, confirm, dismissToast } from '../ui/index.ts';
import { type PausedLink, readPausedLinks } from './links/guestLinks.ts';
import { closeShareDialog, openShareDialog, useShareDialog } from './shareDialogState.ts';

/**
 * Codes that have a text of their own under `share:refused`. `attempt` uses `other` for the rest.
 */
const REFUSALS = ['invitee_unavailable', 'conflict'] as const;
/**
 * Typed as unknown, so that `includes` accepts whatever `codeOf` returns.
 */
const HAS_ACCESS: readonly unknown[] = ['already_member', 'member'];

/**
 * Resolves to true as well if the person already had access, and to false after a failure that the
 * user has been told about.
 */
export function invitePerson(target: ShareTarget, candidate: ShareCandidate): Promise<boolean> {
  return attempt(async () => {
    // Both messages share this key, so inviting several people in a row leaves one message instead
    // of a pile.
    const replaceKey = 'share-invited';
    try {
      await target.invite(candidate);
      addToast({ type: 'success', message: i18n.t('share:invited', { name: candidate.name }), replaceKey });
    } catch (error) {
      // Inviting turns on sharing, which already adds the members of the project's folder.
      if (!HAS_ACCESS.includes(codeOf(error))) throw error;
      addToast({ message: i18n.t('share:hasAccess', { name: candidate.name }), replaceKey });
    }
  });
}

/** Withdraws an invitation at once, but asks before removing a member. */
export async function removePerson(target: ShareTarget, person: SharePerson): Promise<void> {
  const { name, standing } = person;
  const isAgreed =
    standing === 'invited' ||
    (await confirm({
      title: i18n.t('share:removeQuestion', { name }),
      message: i18n.t(target.kind === 'folder' ? 'share:removeFolderDetail' : 'share:removeDetail'),
      confirmLabel: i18n.t('share:remove'),
      danger: true,
    }));
  // The result can be ignored, because `attempt` has already shown a failure.
  if (isAgreed) await attempt(() => target.remove(person));
}

/**
 * Asks first if sharing would also let others in: people who share the project's folder, and everybody with a guest link
 * from the last time. Returns false if the project stays private.
 */
export async function startSharing(boardId: ProjectId): Promise<boolean> {
  const place = findBoard(projects.store.getState().projects, boardId);
  // The dialog may have been closed before it noticed that sharing has started.
  if (place && isShared(place.board)) return true;
  let people: readonly SharePerson[];
  let links: readonly PausedLink[];
  try {
    // A project that is not in the store has no folder to ask about, so only its links are
    // checked. If one of the two reads fails, both results are given up.
    [people, links] = await Promise.all([
      place ? folderPeople(place.project.id, invokeMain).readPeople() : [],
      readPausedLinks(boardId),
    ]);
  } catch (error) {
    console.warn('[share] it is unknown who else would get access:', messageOf(error));
    // Without the names the user can't judge who would get access, so the project stays private
    // and the failure is recorded for the dialog.
    boardSharing.showFailure(boardId, error);
    notifyFailureIfClosed(boardId);
    return false;
  }
  // Invited people get access as soon as they accept.
  const names = people.map(({ name }) => name);
  const isAgreed = await confirmAccess(names, links);
  return isAgreed && changeSharing(boardId, boardSharing.share);
}

/**
 * Resolves to true if sharing may start. With neither people nor links there is no question, with
 * people alone there is a yes or no, and with links there is a third choice: to share without
 * them.
 */
async function confirmAccess(people: readonly string[], links: readonly PausedLink[]): Promise<boolean> {
  const linkNames = links.map(({ name }) => name).join(', ');
  // Parts that don't apply are false and get filtered out, so the message names only the people or
  // links that exist.
  const question = {
    title: i18n.t('share:start.question'),
    message: [
      people.length > 0 && i18n.t('common:boardList.moveAdds', { names: people.join(', ') }),
      links.length > 0 && i18n.t('share:start.links', { names: linkNames }),
    ]
      .filter(Boolean)
      .join(' '),
    confirmLabel: i18n.t('share:start.confirm'),
  };
  if (links.length === 0) return people.length === 0 || confirm(question);
  const keepsLinks = await askWhich({ ...question, otherLabel: i18n.t('share:start.withoutLinks') });
  // Only false means "without the links". True goes on with them, and null cancels.
  if (keepsLinks !== false) return keepsLinks === true;
  // Has to finish before sharing starts, or the old links would work again for a moment.
  const revoked = await Promise.all(links.map(({ revoke }) => revoke()));
  // One link that could not be revoked keeps the project private, although the others have already
  // ended.
  return revoked.every(Boolean);
}

export async function stopSharing(boardId: ProjectId, people: readonly SharePerson[]): Promise<void> {
  // Invited people are left out. Two members and one invitation give 2, and with 0 the text
  // without a number is used.
  const count = people.filter(({ standing }) => standing === 'member').length;
  const isAgreed = await confirm({
    title: i18n.t('share:stop.question'),
    message: count ? i18n.t('share:stop.detailPeople', { count }) : i18n.t('share:stop.detail'),
    confirmLabel: i18n.t('share:stop.confirm'),
    danger: true,
  });
  if (isAgreed) await changeSharing(boardId, boardSharing.unshare);
}

/** Dismisses the failure in the dialog. */
export async function giveUpSharing(boardId: ProjectId): Promise<void> {
  // Goes through `changeSharing`, so that a message about the failure disappears together with the
  // failed state.
  await changeSharing(boardId, boardSharing.giveUp);
}

/** Closing the window or the dialog must not leave the access unchanged without a message. */
async function changeSharing<Result>(
  boardId: ProjectId,
  change: (boardId: ProjectId) => Promise<Result>,
): Promise<Result> {
  // If `change` rejects, the error goes straight to the caller and the next step is skipped. The
  // message therefore relies on failures being recorded in `boardSharing.works`.
  const result = await holdWindowDuring(change(boardId), 'close_sharing_changing');
  notifyFailureIfClosed(boardId);
  return result;
}

/**
 * Also clears an earlier message: it is dismissed if the last change didn't fail, if the dialog
 * for this project is open, or if the project is no longer in the store.
 */
function notifyFailureIfClosed(boardId: ProjectId): void {
  const toast = `sharing-${boardId}`;
  const { shown } = useShareDialog.getState();
  const isOpen = shown?.kind === 'project' && shown.boardId === boardId;
  const work = memberOf(boardSharing.works.getState(), boardId);
  const name = findBoard(projects.store.getState().projects, boardId)?.board.name;
  if (work?.status !== 'failed' || isOpen || !name) {
    dismissToast(toast);
    return;
  }
  addToast({
    type: 'error',
    title: i18n.t(`share:failed.${work.wish}`),
    message: name,
    duration: 0,
    actions: [
      { label: i18n.t('share:guestLink.manage'), onClick: () => openShareDialog({ kind: 'project', boardId }) },
    ],
    replaceKey: toast,
  });
}

/**
 * `leave` can be replaced for other ways of leaving. The project disappears from the window only
 * if leaving succeeded.
 */
export async function leaveProject(
  { id, name }: Pick<BoardRecord, 'id' | 'name'>,
  leave: () => Promise<void> = () => boardSharing.leave(id),
): Promise<void> {
  // The question below would show bare keys if these texts were not loaded yet.
  await i18n.loadNamespaces('share');
  const isAgreed = await confirm({
    title: i18n.t('share:leave.question', { name }),
    message: i18n.t('share:leave.detail'),
    confirmLabel: i18n.t('share:leave.confirm'),
    danger: true,
  });
  if (!isAgreed) return;
  // The server may announce the lost access before it answers.
  await removeWithoutNotice(id, async () => {
    const isGone = await attempt(async () => {
      // Must come before leaving, because edits can't be saved once the access is gone. If saving
      // fails, the project is not left.
      await boardSharing.saveOpenBoard(id);
      await leave();
    }, i18n.t('share:leave.failed'));
    if (isGone) await removeFromWindow([id], i18n.t('share:leave.done', { name }));
  });
}

/** `name` is a project in the folder, because members can't see the folder's own name. */
export async function leaveFolder(membership: FolderMembership, name: string): Promise<void> {
  const isAgreed = await confirm({
    title: i18n.t('share:leaveFolder.question', { name }),
    message: i18n.t('share:leaveFolder.detail'),
    confirmLabel: i18n.t('share:leave.confirm'),
    danger: true,
  });
  if (!isAgreed) return;
  // Runs as a whole inside `attempt`, so a problem while closing the tabs is also reported as a
  // failure to leave.
  const leave = async () => {
    const boardIds = await boardSharing.leaveFolder(membership);
    await removeFromWindow(boardIds, i18n.t('share:leaveFolder.done'));
  };
  // The ids of the projects are known only after the server has answered, so the expected removal
  // is registered under the invitation instead.
  await removeWithoutNotice(membership.expectedSourceInviteId, () =>
    attempt(leave, i18n.t('share:leaveFolder.failed')),
  );
}

async function removeFromWindow(boardIds: readonly string[], message: string): Promise<void> {
  closeShareDialog();
  for (const id of boardIds) {
    // The tab is closed while its project is still in the store, and one project is finished
    // before the next begins.
    await closeBoardTab(id);
    projects.removeBoard(id);
  }
  addToast({ message });
}

/**
 * Turns a rejection into a message and false, so callers need no error handling of their own.
 */
async function attempt(task: () => Promise<void>, title?: string): Promise<boolean> {
  try {
    await task();
    return true;
  } catch (error) {
    console.warn('[share] a change failed:', messageOf(error));
    // `conflict` leads to `share:refused.conflict`, while a code such as `http_500` leads to
    // `share:refused.other`. This text is only the fallback for failures without a common one.
    const reason = REFUSALS.find((code) => code === codeOf(error)) ?? 'other';
    const message = commonFailureTextOr(error, i18n.t(`share:refused.${reason}`));
    addToast({ type: 'error', ...(title && { title }), message, replaceKey: 'share-failed' });
    return false;
  }
}
