import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { Invitations } from '../../home/sharing/Invitations.tsx';
import { openPage } from '../pages/navigation.ts';
import { AccountMenu } from './AccountMenu.tsx';
import { SearchBox } from './SearchBox.tsx';
import { TabStrip } from './TabStrip.tsx';
import styles from './TopBar.module.css';
import { TopBarBrand } from './TopBarBrand.tsx';

export function TopBar({ user }: { user: SessionUser }) {
  const { t } = useTranslation();
  return (
    <header className={styles.bar}>
      <TopBarBrand label={t('topBar.goHome')} title={t('topBar.goHome')} onClick={() => openPage('home')} />
      <TabStrip />
      <SearchBox />
      <Invitations />
      <AccountMenu user={user} />
    </header>
  );
}
