import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { TeamOrganization } from '../../../shared/channels/teamOrganization.ts';
import { teams } from '../../project/index.ts';
import { addToast, Button } from '../../ui/index.ts';
import styles from './TeamPeople.module.css';
import { changeTeam, nameOfMember } from './teamChanges.ts';

/** Shows a pending ownership transfer to the owner and to the member who may accept it. */
export function OwnerTransfer({ team, userId }: { team: TeamOrganization; userId: string }) {
  const { t } = useTranslation('team');
  const busyKey = useStore(teams.store, (state) => state.busyKey);
  const { organizationId, members, ownerTransfer } = team;
  if (!ownerTransfer) return null;
  const { requestId, targetUserId } = ownerTransfer;
  const isReceived = targetUserId === userId;
  const other = members.find((member) => (isReceived ? member.role === 'owner' : member.userId === targetUserId));
  const name = other ? nameOfMember(other) : '';

  async function accept(): Promise<void> {
    const isDone = await changeTeam(() => teams.acceptOwnerTransfer(organizationId, requestId));
    if (isDone) addToast({ type: 'success', message: t('transfer.accepted') });
  }

  return (
    <div className={styles.transfer} role="status">
      <p>{t(isReceived ? 'transfer.received' : 'transfer.sent', { name })}</p>
      {isReceived && (
        <Button
          size="sm"
          variant="primary"
          busy={busyKey === `transfer-accept:${requestId}`}
          onClick={() => void accept()}
        >
          {t('transfer.accept')}
        </Button>
      )}
      <Button
        size="sm"
        busy={busyKey === `transfer-cancel:${requestId}`}
        onClick={() => void changeTeam(() => teams.cancelOwnerTransfer(organizationId, requestId))}
      >
        {t(isReceived ? 'transfer.decline' : 'transfer.cancel')}
      </Button>
    </div>
  );
}
