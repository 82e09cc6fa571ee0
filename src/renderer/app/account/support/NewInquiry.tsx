import { useTranslation } from 'react-i18next';
import {
  SUPPORT_INQUIRY_CATEGORIES,
  SUPPORT_MESSAGE_MAX_LENGTH,
  SUPPORT_SUBJECT_MAX_LENGTH,
  type SupportInquiry,
} from '../../../../shared/support/supportInquiryContract.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { Button, Form, FormFailure, Select, TextArea, TextField } from '../../../ui/index.ts';
import styles from '../account.module.css';
import { accountErrorText } from '../describeAccountError.ts';
import { useSending } from '../useSending.ts';
import { BackButton } from './BackButton.tsx';
import { createRequestKeys } from './requestKey.ts';
import { hasUnsentText, removeSentText, useUnsentText } from './useUnsentText.ts';

export const hasUnsentInquiry = () => hasUnsentText('subject', 'body');

/** Outlives the form, as its text does. Otherwise, sending the text again after a timeout could create a second inquiry. */
let keyOf = createRequestKeys();

interface NewInquiryProps {
  onSent: (inquiryId: string) => void;
  onBack: () => void;
}

export function NewInquiry({ onSent, onBack }: NewInquiryProps) {
  const { t } = useTranslation('account');
  const [category, setCategory] = useUnsentText<SupportInquiry['category']>('category', 'product_issue');
  const [subject, setSubject] = useUnsentText('subject');
  const [body, setBody] = useUnsentText('body');
  const { sending, failure, send } = useSending();

  const submit = async () => {
    const content = { category, subject: subject.trim(), body: body.trim() };
    let inquiryId = '';
    const sent = await send(async () => {
      const receipt = await invokeMain('support-inquiry:create', { ...content, requestKey: keyOf(content) });
      inquiryId = receipt.inquiry.id;
      return null;
    });
    if (!sent) return;
    // With the same key, the server would ignore a later inquiry with the same text.
    keyOf = createRequestKeys();
    if (removeSentText({ subject, body })) setCategory('product_issue');
    onSent(inquiryId);
  };

  return (
    <>
      <BackButton onClick={onBack} />
      <Form onSubmit={() => void submit()}>
        <FormFailure text={failure && accountErrorText(failure)} />
        <Select
          label={t('support.category')}
          data={SUPPORT_INQUIRY_CATEGORIES.map((value) => ({ value, label: t(`support.categories.${value}`) }))}
          value={category}
          allowDeselect={false}
          readOnly={sending}
          onChange={(value) => value && setCategory(value)}
        />
        <TextField
          label={t('support.subject')}
          maxLength={SUPPORT_SUBJECT_MAX_LENGTH}
          autoFocus
          value={subject}
          readOnly={sending}
          onChange={setSubject}
        />
        <TextArea
          label={t('support.body')}
          minRows={7}
          maxLength={SUPPORT_MESSAGE_MAX_LENGTH}
          value={body}
          readOnly={sending}
          onChange={setBody}
        />
        <div className={styles.actions}>
          <Button type="submit" variant="primary" busy={sending} disabled={!subject.trim() || !body.trim()}>
            {t('support.send')}
          </Button>
        </div>
      </Form>
    </>
  );
}
