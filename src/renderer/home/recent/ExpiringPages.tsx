import { useTranslation } from 'react-i18next';
import { useLoaded } from '../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { Badge } from '../../ui/index.ts';
import { openVrBuilder } from '../../vr/openVrBuilder.ts';
import { OWN_TOURS } from '../../vr/requestedTeam.ts';
import { SectionHome } from '../SectionHome.tsx';
import styles from './ExpiringPages.module.css';
import { readExpiringPages } from './expiringPages.ts';

/** Renders nothing if no page expires soon, or if the pages can't be loaded. */
export function ExpiringPages() {
  const { t } = useTranslation();
  const [loaded, reload] = useLoaded(readExpiringPages);
  // The user may have updated a tour in the other window.
  useReturnToWindow(reload);
  if (loaded.status !== 'ready' || loaded.value.length === 0) return null;
  return (
    <SectionHome title={t('home.expiringPages')}>
      <ul className={styles.expiring}>
        {loaded.value.map(({ id, organizationId, title, daysLeft }) => (
          <li key={id}>
            <button type="button" onClick={() => void openVrBuilder(organizationId ?? OWN_TOURS)}>
              <span>{title}</span>
              <Badge tone={daysLeft <= 2 ? 'danger' : 'neutral'}>{t('home.daysLeft', { count: daysLeft })}</Badge>
            </button>
          </li>
        ))}
      </ul>
    </SectionHome>
  );
}
