import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SupportInquiry } from '../../../../shared/support/supportInquiryContract.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { Badge, Button, ListState, Message } from '../../../ui/index.ts';
import { timeText } from '../../../ui/timeAgo.ts';
import { accountErrorText } from '../describeAccountError.ts';
import { InquiryConversation } from './InquiryConversation.tsx';
import { hasUnsentInquiry, NewInquiry } from './NewInquiry.tsx';
import styles from './support.module.css';

type Place = { at: 'list' } | { at: 'new' } | { at: 'inquiry'; inquiryId: string };

const STATUS_TONES = {
  new: 'neutral',
  in_review: 'accent',
  awaiting_user: 'warning',
  resolved: 'success',
  closed: 'neutral',
} as const satisfies Record<SupportInquiry['status'], string>;

/** Lists the account's support inquiries. Each has its own conversation. */
export function SupportSection() {
  const [place, setPlace] = useState<Place>({ at: hasUnsentInquiry() ? 'new' : 'list' });
  const [sentId, setSentId] = useState<string | null>(null);
  const backToList = () => setPlace({ at: 'list' });
  const openInquiry = (inquiryId: string) => setPlace({ at: 'inquiry', inquiryId });
  const showSent = (inquiryId: string) => {
    setSentId(inquiryId);
    // Don't open it if the user has gone back while it was being sent.
    setPlace((current) => (current === place ? { at: 'inquiry', inquiryId } : current));
  };
  if (place.at === 'new') return <NewInquiry onSent={showSent} onBack={backToList} />;
  if (place.at === 'inquiry') return <InquiryConversation inquiryId={place.inquiryId} onBack={backToList} />;
  // The key reloads the list if an inquiry arrives after the user has gone back to it.
  return <InquiryList key={sentId} onOpen={openInquiry} onNew={() => setPlace({ at: 'new' })} />;
}

function InquiryList({ onOpen, onNew }: { onOpen: (inquiryId: string) => void; onNew: () => void }) {
  const { t, i18n } = useTranslation('account');
  const [loaded, reload] = useLoaded(async () => (await invokeMain('support-inquiry:list')).inquiries);
  const inquiries = loaded.status === 'ready' ? loaded.value : [];
  const ask = (
    <Button icon={Plus} variant="primary" onClick={onNew}>
      {t('support.ask')}
    </Button>
  );
  return (
    <>
      {inquiries.length > 0 && <div className={styles.head}>{ask}</div>}
      <ListState
        status={loaded.status}
        isEmpty={inquiries.length === 0}
        empty={
          <Message title={t('support.empty')} detail={t('support.emptyDetail')}>
            {ask}
          </Message>
        }
        failure={loaded.status === 'failed' ? accountErrorText(loaded) : undefined}
        onRetry={() => void reload()}
      >
        <ul className={styles.list}>
          {inquiries.map(({ id, subject, category, status, updatedAt }) => (
            <li key={id}>
              <button type="button" className={styles.inquiry} onClick={() => onOpen(id)}>
                <span className={styles.subject}>{subject}</span>
                <Badge tone={STATUS_TONES[status]}>{t(`support.statuses.${status}`)}</Badge>
                <span className={styles.facts}>
                  {t(`support.categories.${category}`)} · {timeText(updatedAt, i18n.language)}
                </span>
              </button>
            </li>
          ))}
        </ul>
      </ListState>
    </>
  );
}
