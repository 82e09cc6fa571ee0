import { useTranslation } from 'react-i18next';
import { useFreshList } from '../../platform/useChecksWhileVisible.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Badge } from '../../ui/index.ts';
import { openVrBuilder } from '../../vr/openVrBuilder.ts';
import { OWN_TOURS } from '../../vr/requestedTeam.ts';
import { SectionHome } from '../SectionHome.tsx';
import styles from './ExpiringPages.module.css';
import { readExpiringPages } from './expiringPages.ts';

const REFRESH_MS = 600_000;
/** Every refresh sends a request for each team. */
const PAUSE_MS = 30_000;

/** Renders nothing if no page expires soon, or if the pages can't be loaded. */
export function ExpiringPages() {
  const { t } = useTranslation();
  const [loaded, , refresh] = useLoaded(readExpiringPages);
  // The user may have updated a tour in the other window.
  useFreshList(loaded, refresh, null, REFRESH_MS, PAUSE_MS);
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
