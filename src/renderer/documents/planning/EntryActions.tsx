/** The buttons below the details of an entry. */
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/index.ts';
import styles from './EntryActions.module.css';

interface EntryActionsProps {
  canEdit: boolean;
  busy?: boolean;
  onDelete: () => void;
  onEdit: () => void;
}

export function EventDetailActions(props: EntryActionsProps) {
  return <EntryActions {...props} edit="planning.editEvent" />;
}

export function TaskDetailActions(props: EntryActionsProps) {
  return <EntryActions {...props} edit="planning.editTask" />;
}

function EntryActions({
  canEdit,
  busy = false,
  onDelete,
  onEdit,
  edit,
}: EntryActionsProps & { edit: 'planning.editEvent' | 'planning.editTask' }) {
  const { t } = useTranslation('canvas');
  if (!canEdit) return null;
  return (
    <div className={styles.actions}>
      <Button size="sm" variant="quiet" className="mp-danger" disabled={busy} onClick={onDelete}>
        {t('planning.delete')}
      </Button>
      <Button size="sm" variant="primary" className="mp-action-main" disabled={busy} onClick={onEdit}>
        {t(edit)}
      </Button>
    </div>
  );
}
