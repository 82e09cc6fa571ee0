import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReauthState } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { invokeMain } from '../../bridge/index.ts';
import { addToast, Button, Dialog, Form, FormFailure, PasswordField } from '../../ui/index.ts';
import { fieldOfAuthError } from '../signIn/describeAuthError.ts';
import { accountErrorText } from './describeAccountError.ts';
import { SettingsRow } from './SettingsRow.tsx';
import { useSending } from './useSending.ts';

/** Shows how the account signs in. If it has a password, the user can change it. */
export function PasswordRow({ ways }: { ways: Pick<ReauthState, 'method' | 'providers'> }) {
  const { t } = useTranslation('account');
  const [open, setOpen] = useState(false);
  const hasPassword = ways.method === 'password';
  const names = [hasPassword && t('ways.password'), ...ways.providers.map((name) => t(`ways.${name}`))];
  return (
    <SettingsRow
      label={t('ways.label')}
      action={hasPassword && <Button onClick={() => setOpen(true)}>{t('password.change')}</Button>}
    >
      {names.filter(Boolean).join(', ') || t('ways.other')}
      {open && <ChangePassword onClose={() => setOpen(false)} />}
    </SettingsRow>
  );
}

function ChangePassword({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation(['account', 'common']);
  const [currentPassword, setCurrent] = useState('');
  const [newPassword, setNew] = useState('');
  const { sending, failure, send } = useSending();
  const isCurrentWrong = failure?.error === 'invalid_current_password';
  const isNewWrong = !isCurrentWrong && failure !== null && fieldOfAuthError(failure) === 'password';
  const text = failure && accountErrorText(failure);

  const change = async () => {
    const changed = await send(async () => {
      const answer = await invokeMain('auth:change-password', { currentPassword, newPassword });
      return answer.ok ? null : answer;
    });
    if (!changed) return;
    addToast({ type: 'success', message: t('password.changed') });
    onClose();
  };

  return (
    <Dialog
      open
      onClose={onClose}
      title={t('password.change')}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button
            type="submit"
            form="change-password"
            variant="primary"
            busy={sending}
            disabled={!currentPassword || newPassword.length < ACCOUNT_PASSWORD_MIN_LENGTH}
          >
            {t('password.submit')}
          </Button>
        </>
      }
    >
      <Form id="change-password" onSubmit={() => void change()}>
        <FormFailure text={isCurrentWrong || isNewWrong ? null : text} />
        <PasswordField
          label={t('password.current')}
          autoComplete="current-password"
          data-autofocus
          value={currentPassword}
          error={isCurrentWrong ? text : null}
          onChange={setCurrent}
        />
        <PasswordField
          label={t('password.new')}
          autoComplete="new-password"
          hint={t('password.hint', { count: ACCOUNT_PASSWORD_MIN_LENGTH })}
          value={newPassword}
          error={isNewWrong ? text : null}
          onChange={setNew}
        />
      </Form>
    </Dialog>
  );
}
