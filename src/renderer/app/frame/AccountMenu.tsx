import { LogOut, Settings } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { languageSetting } from '../../platform/language.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { useAccountName, useProfileNameUpdates } from '../../platform/session/accountName.ts';
import { useOwnPicture } from '../../project/access/ownPicture.ts';
import { useBoardTheme } from '../../ui/appearance.ts';
import { ActionMenu, Avatar, type MenuGroup } from '../../ui/index.ts';
import { signOut } from '../signIn/signOut.ts';
import styles from './TopBar.module.css';

const LANGUAGE_NAMES = { ko: '한국어', en: 'English' } as const;

export function AccountMenu({ user }: { user: SessionUser }) {
  const { t } = useTranslation();
  const name = useAccountName(user);
  const picture = useOwnPicture(user);
  const { choice: themeChoice, setTheme } = useBoardTheme();
  useProfileNameUpdates(user);

  const groups = (): MenuGroup[] => [
    {
      heading: user.email ?? name,
      entries: [{ label: t('pages.account'), icon: Settings, run: () => openPage('account') }],
    },
    {
      heading: t('account.theme'),
      entries: (['system', 'dark', 'light'] as const).map((choice) => ({
        label: t(`account.themes.${choice}`),
        checked: themeChoice === choice,
        run: () => setTheme(choice),
      })),
    },
    {
      heading: t('account.language'),
      entries: (['system', 'ko', 'en'] as const).map((choice) => ({
        label: choice === 'system' ? t('account.systemLanguage') : LANGUAGE_NAMES[choice],
        checked: languageSetting.choice() === choice,
        run: () => languageSetting.choose(choice),
      })),
    },
    {
      entries: [{ label: t('account.signOut'), icon: LogOut, run: () => void signOut() }],
    },
  ];

  return (
    <ActionMenu groups={groups}>
      <button type="button" className={styles.account} aria-label={`${t('topBar.account')}: ${name}`}>
        <Avatar name={name} picture={picture} />
      </button>
    </ActionMenu>
  );
}
