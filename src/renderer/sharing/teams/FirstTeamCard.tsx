import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/index.ts';
import styles from './FirstTeamCard.module.css';

/** Invites users without a team to create one. */
export function FirstTeamCard({ onStart }: { onStart: () => void }) {
  const { t } = useTranslation('tools');
  return (
    <section className={styles.card}>
      <h2>{t('project.firstTeam.entryTitle')}</h2>
      <p>{t('project.firstTeam.entryDescription')}</p>
      <Button size="sm" variant="primary" onClick={onStart}>
        {t('project.firstTeam.entryAction')}
      </Button>
    </section>
  );
}
