import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { addToast, Button, confirm } from '../../ui/index.ts';
import { accountErrorText } from './describeAccountError.ts';
import { SettingsRow } from './SettingsRow.tsx';

/** Deletes the answers to the sign-up survey. Hidden if there are none. */
export function SurveyRow({ userId }: { userId: string }) {
  const { t } = useTranslation('account');
  const [loaded, reload] = useLoaded(() => invokeMain('signup-survey:get', { userId }));
  const answers = loaded.status === 'ready' && loaded.value.success ? loaded.value.survey : null;
  if (!answers || !(answers.role || answers.teamSize || answers.source || answers.goals.length)) return null;
  const clear = async () => {
    const agreed = await confirm({
      title: t('survey.clearTitle'),
      message: t('survey.clearMessage'),
      confirmLabel: t('survey.clear'),
      danger: true,
    });
    if (!agreed) return;
    const answer = await invokeMain('signup-survey:clear', { userId });
    if (!answer.success) addToast({ type: 'error', message: accountErrorText(answer) });
    await reload();
  };
  return (
    <SettingsRow
      label={t('survey.label')}
      hint={t('survey.hint')}
      action={<Button onClick={() => void clear()}>{t('survey.clear')}</Button>}
    />
  );
}
