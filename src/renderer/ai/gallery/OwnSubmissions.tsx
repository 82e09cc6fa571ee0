import { Images } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import {
  GALLERY_ACTIVE_STATUSES,
  type GalleryOwnerSubmission,
  type GalleryStatus,
} from '../../../shared/gallery/gallery.ts';
import { invokeMain } from '../../bridge/index.ts';
import { addToast, Badge, Button, confirm, ListState, Message } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import styles from './Gallery.module.css';
import { GalleryPicture } from './GalleryPicture.tsx';
import { useOwnSubmissions } from './galleryLists.ts';

const isActive = ({ status }: { status: GalleryStatus }) => GALLERY_ACTIVE_STATUSES.some((active) => active === status);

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
    const request = { submissionId: id, operationId: crypto.randomUUID() };
    const attempt = (expectedVersion: number) =>
      invokeMain('gallery:withdraw', { ...request, expectedVersion }).catch(() => null);
    let answer = await attempt(version);
    // A review may have changed the submission since the list was read. The user wants to remove it all the same.
    const current = answer?.ok === false && answer.details && 'current' in answer.details && answer.details.current;
    if (current && isActive(current)) answer = await attempt(current.version);
    if (answer?.ok) return list.change(id, answer.submission);
    // It may already have been removed on another computer.
    if (!current || isActive(current)) addToast({ type: 'error', message: t('own.withdrawFailed') });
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
              {isActive(submission) && (
                <Button onClick={() => void withdraw(submission)}>
                  {t(status === 'pending' ? 'own.withdraw' : 'own.unpublish')}
                </Button>
              )}
            </li>
          );
        })}
      </ul>
      {list.cursor && (
        <Button
          variant="quiet"
          fullWidth
          onClick={async () => {
            if (!(await list.more())) addToast({ type: 'error', message: t('own.failed'), replaceKey: 'gallery-own' });
          }}
        >
          {t('own.more')}
        </Button>
      )}
    </ListState>
  );
}
