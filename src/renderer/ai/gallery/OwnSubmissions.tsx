import { Images } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { GALLERY_ACTIVE_STATUSES, type GalleryOwnerSubmission } from '../../../shared/gallery/gallery.ts';
import { invokeMain } from '../../bridge/index.ts';
import { addToast, Badge, Button, confirm, ListState, Message } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import styles from './Gallery.module.css';
import { GalleryPicture } from './GalleryPicture.tsx';
import { useOwnSubmissions } from './galleryLists.ts';

export function OwnSubmissions() {
  const { t, i18n } = useTranslation('gallery');
  const list = useOwnSubmissions();

  async function withdraw({ id, version }: GalleryOwnerSubmission): Promise<void> {
    const agreed = await confirm({
      title: t('own.withdrawTitle'),
      message: t('own.withdrawMessage'),
      confirmLabel: t('own.withdrawConfirm'),
      danger: true,
    });
    if (!agreed) return;
    const request = { submissionId: id, operationId: crypto.randomUUID(), expectedVersion: version };
    const answer = await invokeMain('gallery:withdraw', request).catch(() => null);
    if (answer?.ok) return list.change(id, answer.submission);
    addToast({ type: 'error', message: t('own.withdrawFailed') });
    // A review may have changed the submission in the meantime.
    list.reload();
  }

  return (
    <ListState
      status={list.status}
      failure={t('own.failed')}
      onRetry={list.reload}
      isEmpty={list.items.length === 0}
      empty={<Message icon={Images} title={t('own.empty')} detail={t('own.emptyDetail')} />}
    >
      <ul className={styles.own}>
        {list.items.map((submission) => {
          const { id, status, title, media, likeCount, rejection, createdAt } = submission;
          const isActive = GALLERY_ACTIVE_STATUSES.some((active) => active === status);
          const why = rejection && (rejection.text ?? t(`own.rejections.${rejection.code}`));
          const facts = [
            createdAt && timeAgo(Date.parse(createdAt), i18n.language),
            status === 'approved' && t('own.likes', { count: likeCount }),
            why,
          ];
          return (
            <li key={id}>
              <GalleryPicture path={media?.result} />
              <div>
                <p>
                  {title ?? t('untitled')} <Badge>{t(`own.statuses.${status}`)}</Badge>
                </p>
                <p className={styles.hint}>{facts.filter(Boolean).join(' · ')}</p>
              </div>
              {isActive && (
                <Button onClick={() => void withdraw(submission)}>
                  {t(status === 'pending' ? 'own.withdraw' : 'own.unpublish')}
                </Button>
              )}
            </li>
          );
        })}
      </ul>
      {list.cursor && (
        <Button variant="quiet" fullWidth onClick={list.more}>
          {t('own.more')}
        </Button>
      )}
    </ListState>
  );
}
