/**
 * The dialog for sharing a project or folder. It lists members and pending invitations, and starts or stops sharing.
 */

import { useCallback, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { resolveBoardAuthority } from '../../shared/board/access/boardAuthority.ts';
import type { BoardRecord } from '../../shared/board/records.ts';
import type { SessionUser } from '../../shared/channels/auth.ts';
import type { FolderId } from '../../shared/ids.ts';
import { memberOf } from '../../shared/records/memberOf.ts';
import { invokeMain } from '../bridge/index.ts';
import { useAccountName } from '../platform/session/accountName.ts';
import { isShared } from '../project/access/boardSharing.ts';
import { useOwnPicture } from '../project/access/ownPicture.ts';
import {
  folderPeople,
  projectPeople,
  readOtherMembers,
  type SharePerson,
  type ShareTarget,
} from '../project/access/people.ts';
import { folderNameOf } from '../project/folderNames.ts';
import { boardSharing, projects } from '../project/index.ts';
import { findBoard } from '../project/state/projectsState.ts';
import { Button, Dialog } from '../ui/index.ts';
import { InviteField } from './InviteField.tsx';
import { GuestLinkSection } from './links/GuestLinkSection.tsx';
import { InviteLinkSection } from './links/InviteLinkSection.tsx';
import { PublicLinkInfo } from './links/PublicLinkInfo.tsx';
import { PeopleList } from './PeopleList.tsx';
import styles from './ShareDialog.module.css';
import { SharingSwitch } from './SharingSwitch.tsx';
import {
  giveUpSharing,
  invitePerson,
  leaveFolder,
  leaveProject,
  removePerson,
  startSharing,
  stopSharing,
} from './shareCommands.ts';
import { closeShareDialog, type Shareable, useShareDialog } from './shareDialogState.ts';
import { TeamProject } from './teams/TeamProject.tsx';
import { useFolderMembership } from './useFolderMembership.ts';
import { type PeopleState, usePeople } from './usePeople.ts';

/** Render it once in the main window, so that it stays open when sharing reloads the board below it. */
export function ShareDialog({ user }: { user: SessionUser }) {
  const shown = useShareDialog((state) => state.shown);
  // While nothing is shown, ShownDialog is not mounted, so its state and that of the sections
  // inside it start afresh each time the dialog opens.
  return shown && <ShownDialog shown={shown} user={user} />;
}

/**
 * Looks the target up in the project store on each render instead of keeping a copy, so a rename
 * or a change of ownership shows while the dialog is open. The kind decides which of place and
 * folder can be set, and the ownership of a project decides which of the bodies is rendered.
 */
function ShownDialog({ shown, user }: { shown: Shareable; user: SessionUser }) {
  const { t } = useTranslation(['share', 'tools']);
  const folders = useStore(projects.store, (state) => state.projects);
  const place = shown.kind === 'project' ? findBoard(folders, shown.boardId) : null;
  const folder = shown.kind === 'folder' ? folders.find(({ id }) => id === shown.projectId) : undefined;
  // Doubles as the test for whether the target is still listed. Only undefined counts as gone, so
  // a project with an empty name keeps its dialog.
  const name = place?.board.name ?? (folder && folderNameOf(folder));
  const isGone = name === undefined;
  // Otherwise, the dialog would open by itself when the project is listed again.
  useEffect(() => {
    if (isGone) closeShareDialog();
  }, [isGone]);
  // Must stay below the hooks, which have to run in the same order on each render. It also covers
  // the render before the effect has closed the dialog, when there is no name for the title.
  if (isGone) return null;
  // Null for a folder, so that none of the project bodies match.
  const ownership = place && resolveBoardAuthority(place).ownership;
  return (
    <Dialog open onClose={closeShareDialog} title={t('title', { name })} width={480}>
      <div className={styles.share}>
        {place && ownership === 'owned' && <OwnProject board={place.board} user={user} />}
        {place && ownership === 'shared' && <JoinedProject board={place.board} user={user} />}
        {place && ownership === 'team' && <TeamProject place={place} />}
        {folder && <OwnFolder projectId={folder.id} user={user} />}
      </div>
    </Dialog>
  );
}

/**
 * The invite field, both link sections and the switch all work on the same project. Whatever needs
 * a shared project calls startSharing first if it is not shared yet, and goes no further if that
 * returns false.
 */
function OwnProject({ board, user }: { board: BoardRecord; user: SessionUser }) {
  const { t } = useTranslation('share');
  const { id } = board;
  // Memoized so that usePeople gets the same readPeople function on each render, until the id
  // changes.
  const target = useMemo(() => projectPeople(id, boardSharing, invokeMain), [id]);
  const people = usePeople(target.readPeople);
  // The sharing change of this project that is running or has failed. It lives in a store outside
  // the dialog, so closing the dialog does not discard it.
  const work = useStore(boardSharing.works, (works) => memberOf(works, id));
  const isOpen = isShared(board);
  return (
    <>
      <InviteField
        target={target}
        hint={isOpen ? undefined : t('searchHint')}
        invite={async (candidate) => {
          // The order matters: a private project is shared first, and if that fails, nobody is
          // invited. The list is reloaded in either case, because sharing may have started even if
          // the invitation then failed.
          const isAsked = (isOpen || (await startSharing(id))) && (await invitePerson(target, candidate));
          await people.reload();
          return isAsked;
        }}
      />
      <InviteLinkSection
        target={{ targetKind: 'board', boardId: id }}
        prepare={async () => isOpen || startSharing(id)}
      />
      <GuestLinkSection boardId={id} isPaused={!isOpen} prepare={async () => isOpen || startSharing(id)} />
      <OwnersList target={target} people={people} user={user} />
      <SharingSwitch
        isShared={isOpen}
        work={work}
        onChange={async (wanted) => {
          // Stopping needs the people that are loaded at this moment, so the reload has to come
          // afterwards.
          await (wanted ? startSharing(id) : stopSharing(id, people.people));
          await people.reload();
        }}
        onGiveUp={() => void giveUpSharing(id)}
      />
      <PublicLinkInfo />
    </>
  );
}

/**
 * A folder has no switch and no links here. Inviting is therefore a single step, without
 * startSharing before it.
 */
function OwnFolder({ projectId: folderId, user }: { projectId: FolderId; user: SessionUser }) {
  const { t } = useTranslation('share');
  const target = useMemo(() => folderPeople(folderId, invokeMain), [folderId]);
  const people = usePeople(target.readPeople);
  return (
    <>
      <InviteField
        target={target}
        hint={t('mode.folder')}
        invite={async (candidate) => {
          // The result is kept until the list is reloaded, so the invite field learns of success
          // only when the new entry can be shown.
          const isAsked = await invitePerson(target, candidate);
          await people.reload();
          return isAsked;
        }}
      />
      <OwnersList target={target} people={people} user={user} />
    </>
  );
}

/**
 * The view for a project that belongs to someone else. It passes no onRemove, so the rows have no
 * remove buttons, and the account can only leave.
 */
function JoinedProject({ board, user }: { board: BoardRecord; user: SessionUser }) {
  const { t } = useTranslation('share');
  // Kept stable for the same reason as the memoized targets above: a new function on each render
  // would look like a new source to a hook that compares it.
  const read = useCallback(() => readOtherMembers(board.id, invokeMain), [board.id]);
  const people = usePeople(read);
  // Without a folder membership, only the button for leaving the project itself is shown.
  const folder = useFolderMembership(board, user.id);
  return (
    <>
      <PeopleList people={people} selfId={user.id} />
      <div className={styles.leaving}>
        <Button onClick={() => void leaveProject(board)}>{t('leave.action')}</Button>
        {folder && <Button onClick={() => void leaveFolder(folder, board.name)}>{t('leaveFolder.action')}</Button>}
      </div>
    </>
  );
}

/**
 * Adds removal to PeopleList for the account's own projects and folders. The account is passed as
 * self, which puts it first and labels it as the owner, without a remove button.
 */
function OwnersList({ target, people, user }: { target: ShareTarget; people: PeopleState; user: SessionUser }) {
  const name = useAccountName(user);
  const picture = useOwnPicture(user);
  const [busy, setBusy] = useState<string | null>(null);
  async function remove(person: SharePerson): Promise<void> {
    setBusy(person.userId);
    await removePerson(target, person);
    await people.reload();
    // Cleared only after the reload. Otherwise the button would look ready again while the removed
    // person is still listed.
    setBusy(null);
  }
  return (
    <PeopleList
      people={people}
      self={{ name, email: user.email ?? '', picture }}
      busy={busy}
      onRemove={(person) => void remove(person)}
    />
  );
}
