import { Heart } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { GalleryPublicItem } from '../../../shared/gallery/gallery.ts';
import { invokeMain } from '../../bridge/index.ts';
import { addToast } from '../../ui/index.ts';
import styles from './Gallery.module.css';

interface LikeButtonProps {
  item: GalleryPublicItem;
  onChange: (changes: Pick<GalleryPublicItem, 'likeCount' | 'likedByMe'>) => void;
}

export function LikeButton({ item: { id, likeCount, likedByMe }, onChange }: LikeButtonProps) {
  const { t } = useTranslation('gallery');
  async function toggle(): Promise<void> {
    const liked = !likedByMe;
    onChange({ likedByMe: liked, likeCount: likeCount + (liked ? 1 : -1) });
    const answer = await invokeMain('gallery:like', { id, liked }).catch(() => null);
    if (answer?.ok) return onChange(answer.like);
    onChange({ likedByMe, likeCount });
    const isGone = answer?.code === 'gallery_item_not_found';
    addToast({ type: 'error', message: t(isGone ? 'gone' : 'likeFailed') });
  }
  return (
    <button
      type="button"
      className={styles.like}
      aria-pressed={likedByMe}
      aria-label={`${t('like')}: ${likeCount}`}
      title={t('like')}
      onClick={() => void toggle()}
    >
      <Heart size={15} strokeWidth={1.7} aria-hidden />
      {likeCount}
    </button>
  );
}
