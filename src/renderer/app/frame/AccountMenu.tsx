import { LogOut, Scale } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { invokeMain } from '../../bridge/index.ts';
import { languageSetting } from '../../locales/language.ts';
import { themeSetting } from '../../ui/appearance.ts';
import { ActionMenu, Avatar, addToast, type MenuGroup } from '../../ui/index.ts';
import { signOut } from '../session/signOut.ts';
import styles from './TopBar.module.css';

const LANGUAGE_NAMES = { ko: '한국어', en: 'English' } as const;

export function AccountMenu({ user }: { user: SessionUser }) {
  const { t } = useTranslation();
  const name = useDisplayName(user);

  const groups = (): MenuGroup[] => [
    {
      heading: t('account.theme'),
      entries: (['system', 'dark', 'light'] as const).map((choice) => ({
        label: t(`account.themes.${choice}`),
        checked: themeSetting.choice() === choice,
        run: () => themeSetting.choose(choice),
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
      entries: [
        { label: t('account.licences'), icon: Scale, run: () => void openLicences(t('account.licencesFailed')) },
      ],
    },
    {
      heading: user.email ?? name,
      entries: [{ label: t('account.signOut'), icon: LogOut, run: () => void signOut() }],
    },
  ];

  return (
    <ActionMenu groups={groups}>
      <button type="button" className={styles.account} aria-label={`${t('topBar.account')}: ${name}`}>
        <Avatar name={name} />
      </button>
    </ActionMenu>
  );
}

/** The name that others see; the address until it is known, and where there is none. The bar lives as long as one sign-in. */
function useDisplayName(user: SessionUser): string {
  const [displayName, setDisplayName] = useState<string | null>(null);
  useEffect(() => {
    let shown = true;
    invokeMain('auth:get-display-name').then(
      (answer) => shown && answer.ok && setDisplayName(answer.displayName),
      () => {
        // The address does as well.
      },
    );
    return () => {
      shown = false;
    };
  }, []);
  return displayName || user.email || user.id;
}

async function openLicences(failure: string): Promise<void> {
  const answer = await invokeMain('app:open-third-party-notices');
  if (!answer.ok) addToast({ type: 'error', message: failure });
}
