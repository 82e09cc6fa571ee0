import { ArrowLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../shared/channels/auth.ts';
import { AccountMenu } from '../app/frame/AccountMenu.tsx';
import { TopBarBrand } from '../app/frame/TopBarBrand.tsx';
import { openPage, type Place, usePlace } from '../app/pages/navigation.ts';
import { PageHost } from '../app/pages/PageHost.tsx';
import { Invitations } from '../home/sharing/Invitations.tsx';
import { IconButton } from '../ui/index.ts';
import styles from './MobileApp.module.css';
import { MobileHome } from './MobileHome.tsx';
import { useTapGuard } from './tapGuard.ts';

/** The main window where it is no wider than a phone: one thing at a time, and a way back. */
export function MobileApp({ user }: { user: SessionUser }) {
  const { t } = useTranslation();
  const place = usePlace();
  const isHome = place.route === 'home';
  return (
    <>
      <header className={styles.bar}>
        {isHome ? <TopBarBrand label={t('topBar.goHome')} /> : <BackButton key={place.route} place={place} />}
        <span className={styles.account}>
          <Invitations />
          <AccountMenu user={user} />
        </span>
      </header>
      <main className={styles.page}>{isHome ? <MobileHome /> : <PageHost />}</main>
    </>
  );
}

function BackButton({ place: { route, params } }: { place: Place }) {
  const { t } = useTranslation();
  const guard = useTapGuard();
  const goBack = () => (route === 'board' ? openPage('project', { id: params.id ?? '' }) : openPage('home'));
  return <IconButton icon={ArrowLeft} label={t('mobile.back')} onClick={guard(goBack)} />;
}
