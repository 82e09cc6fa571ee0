import { ImagePlus, SendHorizontal, X } from 'lucide-react';
import { type RefObject, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { fileDropPasteHandlers, MOST_PHOTOS, uploadReviewPhoto } from '../../project/pictures/reviewPhotos.ts';
import { addToast, Button, IconButton } from '../../ui/index.ts';
import type { NewReviewComment } from './boardReview.ts';
import styles from './CommentComposer.module.css';

export interface CommentComposerProps {
  userId: string;
  assets: BoardAssets;
  /** The key of the draft. Text that was not sent is restored when a composer with the same name opens. */
  name: string;
  label: string;
  autoFocus?: boolean;
  field?: RefObject<HTMLTextAreaElement | null>;
  /** Returns false if sending failed. The text then stays in the field. */
  onSend: (comment: NewReviewComment) => Promise<boolean>;
}

interface ChosenPhoto {
  key: string;
  address: string;
  /** Null until the upload is complete. */
  assetId: string | null;
}

const LONGEST = 4_000;
const drafts = new Map<string, string>();
const newIds = () => ({ threadId: crypto.randomUUID(), commentId: crypto.randomUUID() });

export function CommentComposer({
  userId,
  assets,
  name,
  label,
  autoFocus = false,
  field,
  onSend,
}: CommentComposerProps) {
  const { t } = useTranslation('tools');
  // The key contains the account, so that the next user doesn't see the draft.
  const key = `${userId} ${name}`;
  const [words, setWords] = useState(drafts.get(key) ?? '');
  const [photos, setPhotos] = useState<readonly ChosenPhoto[]>([]);
  const [isSending, setSending] = useState(false);
  const ids = useRef(newIds());
  const files = useRef<HTMLInputElement>(null);
  const body = words.trim();
  const excess = [...body].length - LONGEST;
  const canSend = body !== '' && excess <= 0 && photos.every(({ assetId }) => assetId) && !isSending;

  function write(next: string): void {
    ids.current = newIds();
    drafts.set(key, next);
    setWords(next);
  }

  function take(chosen: readonly File[]): void {
    const room = MOST_PHOTOS - photos.length;
    if (chosen.length > room)
      addToast({ type: 'info', message: t('project.review.mostPhotos', { count: MOST_PHOTOS }) });
    for (const file of chosen.slice(0, room)) void upload(file);
  }

  async function upload(file: File): Promise<void> {
    const photo: ChosenPhoto = { key: crypto.randomUUID(), address: URL.createObjectURL(file), assetId: null };
    ids.current = newIds();
    setPhotos((held) => [...held, photo]);
    try {
      const { assetId } = await uploadReviewPhoto(file, { expectedUserId: userId, assets });
      setPhotos((held) => held.map((other) => (other.key === photo.key ? { ...other, assetId } : other)));
    } catch (error) {
      console.warn('[board-review] photo upload failed:', messageOf(error));
      drop(photo);
      addToast({ type: 'warning', message: t('project.review.photoFailed') });
    }
  }

  function drop({ key, address }: ChosenPhoto): void {
    URL.revokeObjectURL(address);
    ids.current = newIds();
    setPhotos((held) => held.filter((other) => other.key !== key));
  }

  async function send(): Promise<void> {
    if (!canSend) return;
    setSending(true);
    const mediaAssetIds = photos.flatMap(({ assetId }) => assetId ?? []);
    const isSent = await onSend({ ids: ids.current, body, mediaAssetIds });
    setSending(false);
    if (!isSent) return;
    for (const { address } of photos) URL.revokeObjectURL(address);
    setPhotos([]);
    write('');
  }

  return (
    <form
      className={styles.composer}
      {...fileDropPasteHandlers(take, !isSending)}
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    >
      <textarea
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: the user has just placed a comment and wants to write it
        autoFocus={autoFocus}
        rows={1}
        value={words}
        aria-label={label}
        placeholder={label}
        readOnly={isSending}
        onChange={(event) => write(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          void send();
        }}
      />
      {excess > 0 && (
        <p role="alert" className={styles.tooLong}>
          {t('project.review.tooLong', { most: LONGEST.toLocaleString(), count: excess })}
        </p>
      )}
      {photos.length > 0 && (
        <ul className={styles.photos}>
          {photos.map((photo) => (
            <li key={photo.key} data-arriving={!photo.assetId || undefined}>
              <img src={photo.address} alt="" />
              <button type="button" aria-label={t('project.review.removePhoto')} onClick={() => drop(photo)}>
                <X size={12} aria-hidden />
              </button>
            </li>
          ))}
        </ul>
      )}
      <div className={styles.actions}>
        <IconButton
          icon={ImagePlus}
          size="sm"
          label={t('project.review.addPhoto')}
          disabled={photos.length >= MOST_PHOTOS}
          onClick={() => files.current?.click()}
        />
        <Button
          type="submit"
          size="sm"
          variant="primary"
          icon={SendHorizontal}
          busy={isSending}
          disabled={!canSend && !isSending}
        >
          {t('project.review.send')}
        </Button>
      </div>
      <input
        ref={files}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={(event) => {
          take([...(event.target.files ?? [])]);
          event.target.value = '';
        }}
      />
    </form>
  );
}
