import { useTranslation } from 'react-i18next';
import { SUPPORT_MESSAGE_MAX_LENGTH } from '../../../../shared/support/supportInquiryContract.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../../platform/useReturnToWindow.ts';
import { Button, Form, ListState, TextArea } from '../../../ui/index.ts';
import { timeText } from '../../../ui/timeAgo.ts';
import { accountErrorText } from '../describeAccountError.ts';
import { useSending } from '../useSending.ts';
import { BackButton } from './BackButton.tsx';
import { createRequestKeys } from './requestKey.ts';
import styles from './support.module.css';
import { removeSentText, useUnsentText } from './useUnsentText.ts';

export function InquiryConversation({ inquiryId, onBack }: { inquiryId: string; onBack: () => void }) {
  const { t, i18n } = useTranslation('account');
  const [loaded, reload] = useLoaded(() => invokeMain('support-inquiry:detail', { inquiryId }));
  useReturnToWindow(reload);
  const detail = loaded.status === 'ready' ? loaded.value : null;

  return (
    <>
      <BackButton onClick={onBack} />
      <ListState
        status={loaded.status}
        isEmpty={false}
        empty={null}
        failure={loaded.status === 'failed' ? accountErrorText(loaded) : undefined}
        onRetry={() => void reload()}
      >
        <h2 className={styles.heading}>{detail?.inquiry.subject}</h2>
        <ol className={styles.messages}>
          {detail?.messages.map(({ id, authorKind, body, createdAt }) => (
            <li key={id} className={styles.message} data-author={authorKind}>
              <p className={styles.facts}>
                {t(`support.authors.${authorKind}`)} · {timeText(createdAt, i18n.language)}
              </p>
              <p className={styles.words}>{body}</p>
            </li>
          ))}
        </ol>
        {detail?.inquiry.status === 'closed' ? (
          <p className={styles.facts}>{t('support.closed')}</p>
        ) : (
          <Reply inquiryId={inquiryId} onSent={reload} />
        )}
      </ListState>
    </>
  );
}

/** Outlives the form, as its text does. Otherwise, sending the text again after a timeout could add it twice. */
let keyOf = createRequestKeys();

function Reply({ inquiryId, onSent }: { inquiryId: string; onSent: () => Promise<void> }) {
  const { t } = useTranslation('account');
  const [text, setText] = useUnsentText(inquiryId);
  const { sending, failure, send } = useSending();
  const submit = async () => {
    const content = { inquiryId, body: text.trim() };
    const sent = await send(async () => {
      await invokeMain('support-inquiry:message', { ...content, requestKey: keyOf(content) });
      return null;
    });
    if (!sent) return;
    // With the same key, the server would ignore a later message with the same text.
    keyOf = createRequestKeys();
    removeSentText({ [inquiryId]: text });
    await onSent();
  };
  return (
    <Form className={styles.reply} onSubmit={() => void submit()}>
      <TextArea
        aria-label={t('support.reply')}
        placeholder={t('support.reply')}
        maxLength={SUPPORT_MESSAGE_MAX_LENGTH}
        value={text}
        readOnly={sending}
        error={failure && accountErrorText(failure)}
        onChange={setText}
      />
      <Button type="submit" variant="primary" busy={sending} disabled={!text.trim()}>
        {t('support.send')}
      </Button>
    </Form>
  );
}
