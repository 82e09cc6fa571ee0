import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { invokeMain } from '../../bridge/index.ts';
import type { SharePerson } from '../../project/access/people.ts';
import type { PlacedBoard } from '../../project/state/projectsState.ts';
import { endGuestAccess, guestsOf } from '../../project/teams/guests.ts';
import { Button } from '../../ui/index.ts';
import { InviteField } from '../InviteField.tsx';
import { GuestLinkSection } from '../links/GuestLinkSection.tsx';
import { PeopleList } from '../PeopleList.tsx';
import { invitePerson, leaveProject, removePerson } from '../shareCommands.ts';
import { closeShareDialog } from '../shareDialogState.ts';
import { usePeople } from '../usePeople.ts';
import styles from './TeamPeople.module.css';
import { openTeamDialog } from './teamDialogState.ts';

/** Shows in the share dialog who has access to a project of a team. */
export function TeamProject({ place }: { place: PlacedBoard }) {
  const { role, canManageMembers } = resolveBoardAuthority(place);
  if (role === 'external_editor') return <AsGuest board={place.board} />;
  return <AsMember place={place} canManage={canManageMembers} />;
}

function AsMember({ place: { board, project }, canManage }: { place: PlacedBoard; canManage: boolean }) {
  const { t } = useTranslation('team');
  const target = useMemo(() => guestsOf(board.id, invokeMain), [board.id]);
  const people = usePeople(target.readPeople);
  const [busy, setBusy] = useState<string | null>(null);

  async function remove(person: SharePerson): Promise<void> {
    setBusy(person.userId);
    await removePerson(target, person);
    await people.reload();
    setBusy(null);
  }

  return (
    <>
      <div className={styles.transfer}>
        <p>{t('project.members', { team: project.organizationName ?? '' })}</p>
        <Button
          size="sm"
          onClick={() => {
            closeShareDialog();
            openTeamDialog({ kind: 'settings', organizationId: project.organizationId ?? '' });
          }}
        >
          {t(canManage ? 'project.manageTeam' : 'project.seeTeam')}
        </Button>
      </div>
      {canManage && (
        <InviteField
          target={target}
          label={t('project.inviteGuest')}
          hint={t('project.guestHint')}
          invite={async (candidate) => {
            const isInvited = await invitePerson(target, candidate);
            await people.reload();
            return isInvited;
          }}
        />
      )}
      {canManage && <GuestLinkSection boardId={board.id} />}
      <PeopleList
        title={t('project.guests')}
        empty={<p className={styles.hint}>{t('project.noGuests')}</p>}
        people={people}
        busy={busy}
        {...(canManage && { onRemove: (person: SharePerson) => void remove(person) })}
      />
    </>
  );
}

function AsGuest({ board }: { board: PlacedBoard['board'] }) {
  const { t } = useTranslation(['team', 'share']);
  const accessId = textOf(board.externalAccessId);
  return (
    <>
      <p>{t('project.asGuest')}</p>
      {accessId && (
        <Button
          className={styles.leave}
          onClick={() => void leaveProject(board, () => endGuestAccess(accessId, invokeMain))}
        >
          {t('share:leave.action')}
        </Button>
      )}
    </>
  );
}
