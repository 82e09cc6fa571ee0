import { CircleX, FolderOpen, UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Popover, TextButton } from '../../ui/index.ts';
import styles from './PublicLinkInfo.module.css';

const SECTIONS = ['boards', 'documents', 'slides', 'planning'] as const;
const FACTS = [
  ['memberJoin', UserRoundPlus],
  ['memberScope', FolderOpen],
  ['memberEnd', CircleX],
] as const;

/** Explains the difference between an invitation to a project and a guest link. */
export function PublicLinkInfo() {
  const { t } = useTranslation(['tools', 'common']);
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover position="top-start" width={340} opened={isOpen} onChange={setOpen}>
      <Popover.Target>
        <span className={styles.question}>
          <TextButton aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            {t('project.publicLink.info.open')}
          </TextButton>
        </span>
      </Popover.Target>
      <Popover.Dropdown>
        <div className={styles.picture} role="img" aria-label={t('project.publicLink.info.projectPicture')}>
          <strong>{t('project.publicLink.info.projectLabel')}</strong>
          {SECTIONS.map((section) => (
            <span key={section}>{t(`common:projectScreen.sections.${section}`)}</span>
          ))}
        </div>
        <ul className={styles.facts}>
          {FACTS.map(([fact, Icon]) => (
            <li key={fact}>
              <Icon size={18} strokeWidth={1.6} aria-hidden />
              {t(`project.publicLink.info.${fact}`)}
            </li>
          ))}
        </ul>
        <p className={styles.foot}>{t('project.publicLink.info.membersFoot')}</p>
      </Popover.Dropdown>
    </Popover>
  );
}
