import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { TransferButton } from '../../library/files/TransferButton.tsx';
import { openPage } from '../../platform/pages/navigation.ts';
import { SearchBox } from '../../platform/search/SearchBox.tsx';
import { Invitations } from '../../sharing/Invitations.tsx';
import { AccountMenu } from './AccountMenu.tsx';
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
      <TransferButton />
      <Invitations />
      <AccountMenu user={user} />
    </header>
  );
}
