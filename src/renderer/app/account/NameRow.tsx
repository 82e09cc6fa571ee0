import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { MAX_DISPLAY_NAME_LENGTH } from '../../../shared/limits.ts';
import { saveProfileName, useAccountName } from '../../platform/session/accountName.ts';
import { Button, Form, TextField } from '../../ui/index.ts';
import { accountErrorText } from './describeAccountError.ts';
import { SettingsRow } from './SettingsRow.tsx';
import { useSending } from './useSending.ts';

/** Edits the name that other users see. */
export function NameRow({ user }: { user: SessionUser }) {
  const { t } = useTranslation('account');
  const shownName = useAccountName(user);
  const [typed, setTyped] = useState<string | null>(null);
  const { sending, failure, send } = useSending();
  const name = typed ?? shownName;

  const save = () =>
    send(async () => {
      const answer = await saveProfileName(name);
      if (!answer.ok) return answer;
      // The user may have gone on typing.
      setTyped((held) => (held === typed ? null : held));
      return null;
    });

  const isChanged = typed !== null && typed.trim() !== shownName;
  return (
    <SettingsRow
      label={t('name.label')}
      action={
        <Button type="submit" form="account-name" busy={sending} disabled={!isChanged}>
          {t('save')}
        </Button>
      }
    >
      <Form id="account-name" onSubmit={() => void save()}>
        <TextField
          aria-label={t('name.label')}
          maxLength={MAX_DISPLAY_NAME_LENGTH}
          value={name}
          hint={t('name.hint')}
          error={failure && accountErrorText(failure)}
          onChange={setTyped}
        />
      </Form>
    </SettingsRow>
  );
}
