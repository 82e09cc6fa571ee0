import { ArrowLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { linkBack } from '../../documents/items/linkBack.ts';
import { useTapGuard } from '../../home/mobile/tapGuard.ts';
import { TransferButton } from '../../library/files/TransferButton.tsx';
import { openPage, type Place, usePlace } from '../../platform/pages/navigation.ts';
import type { PageRoute } from '../../platform/pages/pageRegistry.ts';
import { Invitations } from '../../sharing/Invitations.tsx';
import { IconButton } from '../../ui/index.ts';
import { AccountMenu } from './AccountMenu.tsx';
import styles from './MobileBar.module.css';
import { TopBarBrand } from './TopBarBrand.tsx';

/** The top bar on narrow windows. It shows only the current page and a back button. */
export function MobileBar({ user }: { user: SessionUser }) {
  const { t } = useTranslation();
  const place = usePlace();
  const isHome = place.route === 'home' && place.params.in !== 'trash';
  return (
    <header className={styles.bar}>
      {isHome ? <TopBarBrand label={t('topBar.goHome')} /> : <BackButton key={place.route} place={place} />}
      <span className={styles.account}>
        <TransferButton />
        <Invitations />
        <AccountMenu user={user} />
      </span>
    </header>
  );
}

/** On phones, these pages have no link back of their own. */
const IN_PROJECT: ReadonlySet<string> = new Set<PageRoute>(['planning', 'pages', 'sheets', 'slides']);

function BackButton({ place: { route, params } }: { place: Place }) {
  const { t } = useTranslation();
  const guard = useTapGuard();
  const { id = '', canvas } = params;
  const goBack = () => {
    if (IN_PROJECT.has(route)) location.hash = linkBack(id, canvas);
    else if (route === 'board') openPage('project', { id });
    else openPage('home');
  };
  return <IconButton icon={ArrowLeft} label={t('mobile.back')} onClick={guard(goBack)} />;
}
