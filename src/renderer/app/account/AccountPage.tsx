import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { invokeMain } from '../../bridge/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { accountOf, useSession } from '../../platform/session/session.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Button, Tabs } from '../../ui/index.ts';
import { signOut } from '../signIn/signOut.ts';
import { AccountSelfDeleteSection } from './AccountSelfDeleteSection.tsx';
import { AiConnectionsSection } from './AiConnectionsSection.tsx';
import styles from './account.module.css';
import { GuestLinksRow } from './GuestLinksRow.tsx';
import { HelpGuideRow } from './HelpGuideRow.tsx';
import { LegalRow } from './LegalRow.tsx';
import { NameRow } from './NameRow.tsx';
import { PasswordRow } from './PasswordRow.tsx';
import { SettingsRow } from './SettingsRow.tsx';
import { SurveyRow } from './SurveyRow.tsx';
import { SupportSection } from './support/SupportSection.tsx';
import { VersionRow } from './VersionRow.tsx';

const SECTIONS = ['settings', 'connections', 'support'] as const;

/** The settings, AI connections and support inquiries of the signed-in account. */
export default function AccountPage({ params }: PageProps) {
  // Some errors use the texts of the sign-in screens.
  const { t } = useTranslation(['account', 'auth']);
  const user = accountOf(useSession());
  const section = SECTIONS.find((known) => known === params.section) ?? 'settings';
  if (!user) return null;
  return (
    <div className={styles.page}>
      <h1 className={styles.title}>{t('title')}</h1>
      <Tabs value={section} onChange={(next) => openPage('account', { section: next ?? 'settings' })}>
        <Tabs.List>
          {SECTIONS.map((name) => (
            <Tabs.Tab key={name} value={name}>
              {t(`sections.${name}`)}
            </Tabs.Tab>
          ))}
        </Tabs.List>
      </Tabs>
      <div className={styles.section}>
        {section === 'settings' && <AccountSettings user={user} />}
        {section === 'connections' && <AiConnectionsSection user={user} />}
        {section === 'support' && <SupportSection />}
      </div>
    </div>
  );
}

function AccountSettings({ user }: { user: SessionUser }) {
  const { t } = useTranslation('account');
  const [ways] = useLoaded(() => invokeMain('auth:get-reauth-state'));
  return (
    <>
      <NameRow user={user} />
      {user.email && <SettingsRow label={t('email')}>{user.email}</SettingsRow>}
      {ways.status === 'ready' && ways.value.ok && <PasswordRow ways={ways.value} />}
      <GuestLinksRow />
      <HelpGuideRow />
      <SurveyRow userId={user.id} />
      <VersionRow />
      <LegalRow />
      <SettingsRow
        label={t('signOut.label')}
        hint={t('signOut.hint')}
        action={<Button onClick={() => void signOut()}>{t('signOut.submit')}</Button>}
      />
      <AccountSelfDeleteSection />
    </>
  );
}
