import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../bridge/index.ts';
import { addToast, TextButton } from '../../ui/index.ts';
import { LegalLinks } from '../legal/LegalLinks.tsx';
import { SettingsRow } from './SettingsRow.tsx';

/** Links to the terms, the privacy policy and the licenses of third-party software. */
export function LegalRow() {
  const { t } = useTranslation('account');
  const openLicenses = async () => {
    const answer = await invokeMain('app:open-third-party-notices');
    if (!answer.ok) addToast({ type: 'error', message: t('legal.licencesFailed') });
  };
  return (
    <SettingsRow label={t('legal.label')}>
      <LegalLinks /> · <TextButton onClick={() => void openLicenses()}>{t('legal.licences')}</TextButton>
    </SettingsRow>
  );
}
