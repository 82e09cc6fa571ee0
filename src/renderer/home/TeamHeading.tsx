import { Plus, Settings2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { isFlagOn } from '../bridge/index.ts';
import { teamNameOf } from '../project/folderNames.ts';
import { teams } from '../project/index.ts';
import { FirstTeamCard } from '../sharing/teams/FirstTeamCard.tsx';
import { openTeamDialog } from '../sharing/teams/teamDialogState.ts';
import { Button, IconButton } from '../ui/index.ts';
import styles from '../ui/placePanel.module.css';

interface TeamHeadingProps {
  folder: ProjectRecord | undefined;
  /** `button` receives the focus when the new folder has been named. */
  onNewFolder: (button: HTMLButtonElement) => void;
}

/** The name of a team above its folders, with buttons for its settings and for a new folder. */
export function TeamHeading({ folder, onNewFolder }: TeamHeadingProps) {
  const { t } = useTranslation(['common', 'team']);
  const name = teamNameOf(folder);
  const organizationId = folder?.organizationId ?? '';
  return (
    <header className={styles.heading}>
      <h2 title={name}>{name}</h2>
      <IconButton
        icon={Settings2}
        size="sm"
        label={t('team:settingsOf', { name })}
        onClick={() => openTeamDialog({ kind: 'settings', organizationId })}
      />
      <IconButton
        icon={Plus}
        size="sm"
        label={t('team:newFolderOf', { name })}
        onClick={(event) => onNewFolder(event.currentTarget)}
      />
    </header>
  );
}

/** Offers to create a team, unless the account already owns one. */
export function FirstTeam() {
  const { t } = useTranslation('team');
  const { status, membership } = useStore(teams.store);
  if (!isFlagOn('TEAM_PLAN_ENABLED') || status !== 'ready') return null;
  const start = () => openTeamDialog({ kind: 'new' });
  if (membership.organizations.length === 0) return <FirstTeamCard onStart={start} />;
  if (membership.organizations.some(({ role }) => role === 'owner')) return null;
  return (
    <Button className={styles.newTeam} size="sm" variant="quiet" icon={Plus} onClick={start}>
      {t('create.another')}
    </Button>
  );
}
