import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { aiJobOfType } from '../../../shared/ai/aiJobTable.ts';
import type { TeamOrganization, TeamUsageEntry } from '../../../shared/channels/teamOrganization.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { teams } from '../../project/index.ts';
import { addToast, Button, Message } from '../../ui/index.ts';
import { PersonRow } from '../PeopleList.tsx';
import { formatOrganizationDate } from './organizationDate.ts';
import styles from './TeamPeople.module.css';

/** Lists what the members created with AI, newest first. */
export function TeamUsage({ team: { organizationId, usage } }: { team: TeamOrganization }) {
  const { t, i18n } = useTranslation(['team', 'tools']);
  const [older, setOlder] = useState<{ entries: readonly TeamUsageEntry[]; hasMore: boolean } | null>(null);
  const [isReading, setReading] = useState(false);
  const newest = new Set(usage.entries.map(({ id }) => id));
  // Reloading the newest page can shift entries, so remove those that the older pages also contain.
  const entries = [...usage.entries, ...(older?.entries ?? []).filter(({ id }) => !newest.has(id))];
  const last = entries.at(-1);

  async function readOlder(beforeId: string): Promise<void> {
    setReading(true);
    try {
      const page = await teams.readOlderUsage(organizationId, beforeId);
      setOlder((held) => ({ entries: [...(held?.entries ?? []), ...page.entries], hasMore: page.hasMore }));
    } catch (error) {
      console.warn('[teams] older usage could not be read:', messageOf(error));
      addToast({ type: 'error', message: commonFailureTextOr(error, t('usage.moreFailed')), replaceKey: 'team-usage' });
    }
    setReading(false);
  }

  /** Returns an empty text for tools that only newer releases know. */
  const toolNameOf = (jobType: string) => {
    const tool = aiJobOfType(jobType)?.usage;
    return tool ? t(`tools:ai.${tool}`) : '';
  };
  if (!last) return <Message title={t('usage.empty')} detail={t('usage.emptyDetail')} />;
  return (
    <div className={styles.people}>
      <ul className={styles.list} aria-label={t('tabs.usage')}>
        {entries.map(({ id, displayName, boardName, jobType, createdAt }) => (
          <PersonRow
            key={id}
            name={displayName ?? t('usage.somebody')}
            email={[toolNameOf(jobType), boardName ?? t('usage.deletedBoard')].filter(Boolean).join(' · ')}
            picture={null}
            standing={formatOrganizationDate(createdAt, i18n.language, true)}
          />
        ))}
      </ul>
      {(older ?? usage).hasMore && (
        <Button busy={isReading} onClick={() => void readOlder(last.id)}>
          {t('usage.more')}
        </Button>
      )}
    </div>
  );
}
