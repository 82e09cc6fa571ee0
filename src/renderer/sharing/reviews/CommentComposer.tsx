import { ImagePlus, SendHorizontal, X } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { fileDropPasteHandlers, MOST_PHOTOS, uploadReviewPhoto } from '../../project/pictures/reviewPhotos.ts';
import { addToast, Button, IconButton } from '../../ui/index.ts';
import type { NewReviewComment } from './boardReview.ts';
import styles from './CommentComposer.module.css';
import { persistComments } from './persistComments.ts';

export interface CommentComposerProps {
  userId: string;
  assets: BoardAssets;
  /** The key of the draft. What was not sent is restored when a composer with the same name opens. */
  name: string;
  label: string;
  autoFocus?: boolean;
  field?: RefObject<HTMLTextAreaElement | null>;
  onFocusChange?: (hasFocus: boolean) => void;
  /**
   * Returns false if sending failed. The text then stays in the field. To keep it apart from what the user writes there
   * now, return the name of another draft.
   */
  onSend: (comment: SentComment) => Promise<boolean | string>;
}

/** A comment that the user has sent while its photos may still be uploading. */
export interface SentComment extends Pick<NewReviewComment, 'ids'> {
  /** Returns the comment when its photos are uploaded, or null if one of them failed. */
  untilUploaded: () => Promise<NewReviewComment | null>;
}

interface ChosenPhoto {
  key: string;
  /** The URL of the preview. */
  address: string;
  /** Null until the upload is complete. */
  assetId: string | null;
  /** Resolves with the asset id, or with null if the upload failed. */
  upload: Promise<string | null>;
}

interface WrittenComment {
  words: string;
  photos: readonly ChosenPhoto[];
  /** They change with every edit, but not when the same comment is sent again. */
  ids: NewReviewComment['ids'];
}

interface Draft extends WrittenComment {
  /** They are not in the text field any more, so that the user can already write the next comment. */
  sending: readonly WrittenComment[];
}

const LONGEST = 4_000;
/** Larger than the length of any text. The browser then uses the length. */
const END = 2 ** 31 - 1;
const NOTHING: WrittenComment = { words: '', photos: [], ids: { threadId: '', commentId: '' } };
const NO_DRAFT: Draft = { ...NOTHING, sending: [] };
/** Drafts outlive the composer. Otherwise, closing it would lose photos, and reopening it could send a text twice. */
const drafts = createStore<Readonly<Record<string, Draft>>>(() => ({}));
const readEarlierComment = persistComments(drafts);
const newIds = () => ({ threadId: crypto.randomUUID(), commentId: crypto.randomUUID() });
// The key contains the account, so that the next user doesn't see the draft.
const draftKey = (userId: string, name: string) => `${userId} ${name}`;

const isEmpty = ({ words, photos }: WrittenComment) => words.trim() === '' && photos.length === 0;

function join(first: WrittenComment, second: WrittenComment): WrittenComment {
  if (isEmpty(first)) return second;
  if (isEmpty(second)) return first;
  const words = [first.words, second.words].filter((text) => text.trim() !== '').join('\n\n');
  return { words, photos: [...first.photos, ...second.photos].slice(0, MOST_PHOTOS), ids: newIds() };
}

/** Returns whether an unsent text or photo waits in the composer with this name. */
export function useHasDraft(userId: string, name: string): boolean {
  return useStore(drafts, (all) => !isEmpty(all[draftKey(userId, name)] ?? NO_DRAFT));
}

/**
 * Adds an unsent draft to the one with another name. Returns false if there is nothing to move. With `isLost`, comments
 * that are still being sent can't arrive any more, so they are moved, too.
 */
export function moveDraft(userId: string, from: string, to: string, { isLost = false } = {}): boolean {
  const { [draftKey(userId, from)]: moved = NO_DRAFT, [draftKey(userId, to)]: kept = NO_DRAFT } = drafts.getState();
  const sending = isLost ? [] : moved.sending;
  const written = isLost ? [...moved.sending, moved].reduce(join) : moved;
  if (isEmpty(written)) return false;
  const { words, photos, ids } = join(kept, written);
  drafts.setState({
    [draftKey(userId, from)]: { ...NO_DRAFT, sending },
    [draftKey(userId, to)]: { words, photos, ids: isLost ? newIds() : ids, sending: kept.sending },
  });
  // Otherwise, the moved text would replace one that an earlier window has persisted.
  void restoreDraft(draftKey(userId, to));
  return true;
}

/**
 * Removes unsent comments that the server has after all: if the connection fails before its answer, the comment returns to
 * its text field, and the user would send it twice. This can also happen later. Calls `onRemoved` with the names of the drafts.
 */
export function followArrivedDrafts(
  userId: string,
  threads: readonly BoardReviewThread[],
  onRemoved: (names: readonly string[]) => void,
): () => void {
  const arrivedIds = new Set(threads.flatMap(({ comments }) => comments.map(({ id }) => id)));
  // This runs after each typed letter.
  const remove = () => {
    const arrived = Object.entries(drafts.getState()).filter(([, { ids }]) => arrivedIds.has(ids.commentId));
    for (const [key] of arrived) changeDraft(key, () => NOTHING);
    if (arrived.length > 0) onRemoved(arrived.map(([key]) => key.slice(draftKey(userId, '').length)));
  };
  remove();
  return drafts.subscribe(remove);
}

function changeDraft(key: string, edit: (draft: Draft) => Partial<Draft>): void {
  drafts.setState(({ [key]: draft = NO_DRAFT }) => ({ [key]: { ...draft, ...edit(draft) } }));
}

/** Changes the draft that has the photo now: while a photo is uploading, `moveDraft` can move it to another one. */
function changeDraftOfPhoto(photoKey: string, edit: (draft: Draft) => Partial<Draft>): void {
  const found = Object.entries(drafts.getState()).find(([, { photos }]) => photos.some(({ key }) => key === photoKey));
  if (found) changeDraft(found[0], edit);
}

/** Restores the text that an earlier window could not send. */
async function restoreDraft(key: string): Promise<void> {
  const words = await readEarlierComment(key);
  // The user may have begun to type before the earlier comment was read.
  if (words) changeDraft(key, (draft) => join({ words, photos: [], ids: newIds() }, draft));
}

/**
 * An unsent comment returns to the start of the text field. If several ones fail, the latest must therefore return first
 * to keep their order.
 */
function untilLaterSettled(key: string, sent: WrittenComment): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const check = () => {
    const sending = drafts.getState()[key]?.sending ?? [];
    if (!sending.includes(sent) || sending.at(-1) === sent) resolve();
  };
  const unsubscribe = drafts.subscribe(check);
  check();
  return promise.finally(unsubscribe);
}

export function CommentComposer({
  userId,
  assets,
  name,
  label,
  autoFocus = false,
  field,
  onFocusChange,
  onSend,
}: CommentComposerProps) {
  const { t } = useTranslation('tools');
  const key = draftKey(userId, name);
  const { words, photos, ids, sending } = useStore(drafts, (all) => all[key]) ?? NO_DRAFT;
  const files = useRef<HTMLInputElement>(null);
  const ownField = useRef<HTMLTextAreaElement>(null);
  const textField = field ?? ownField;
  // The browser starts before a restored draft. What the user types next would be in front of it.
  useEffect(() => textField.current?.setSelectionRange(END, END), [textField]);
  useEffect(() => void restoreDraft(key), [key]);
  const body = words.trim();
  const excess = [...body].length - LONGEST;
  const isWritten = body !== '' && excess <= 0;
  const isSending = sending.length > 0 && isEmpty({ words, photos, ids });

  const change = (edit: (draft: Draft) => Partial<Draft>) => changeDraft(key, edit);

  function take(chosen: readonly File[]): void {
    const room = MOST_PHOTOS - photos.length;
    if (chosen.length > room)
      addToast({ type: 'info', message: t('project.review.mostPhotos', { count: MOST_PHOTOS }) });
    for (const file of chosen.slice(0, room)) void add(file);
  }

  async function add(file: File): Promise<void> {
    const address = URL.createObjectURL(file);
    const photo: ChosenPhoto = { key: crypto.randomUUID(), address, assetId: null, upload: upload(file) };
    change((draft) => ({ photos: [...draft.photos, photo], ids: newIds() }));
    const assetId = await photo.upload;
    if (!assetId) return drop(photo);
    changeDraftOfPhoto(photo.key, (draft) => ({
      photos: draft.photos.map((other) => (other.key === photo.key ? { ...other, assetId } : other)),
    }));
  }

  async function upload(file: File): Promise<string | null> {
    try {
      return (await uploadReviewPhoto(file, { expectedUserId: userId, assets })).assetId;
    } catch (error) {
      console.warn('[board-review] photo upload failed:', messageOf(error));
      const isUnreadable = codeOf(error) === 'board_review_media_file_required';
      const text = t(isUnreadable ? 'project.review.photoUnreadable' : 'project.review.photoFailed');
      addToast({ type: 'warning', message: commonFailureTextOr(error, text) });
      return null;
    }
  }

  function drop(photo: ChosenPhoto): void {
    URL.revokeObjectURL(photo.address);
    changeDraftOfPhoto(photo.key, (draft) => ({
      photos: draft.photos.filter((other) => other.key !== photo.key),
      ids: newIds(),
    }));
  }

  async function send(): Promise<void> {
    if (!isWritten) return;
    let sent: WrittenComment = { words, photos, ids };
    change((draft) => ({ ...NOTHING, sending: [...draft.sending, sent] }));
    const uploads = Promise.all(photos.map(async (photo) => ({ ...photo, assetId: await photo.upload }))).then(
      (uploaded) => {
        // Otherwise, the photos would be lost if the thread is deleted or the window closes before the server answers.
        const before = sent;
        sent = { ...before, photos: uploaded };
        change((draft) => ({ sending: draft.sending.map((other) => (other === before ? sent : other)) }));
        return uploaded;
      },
    );
    // Don't wait for the photos here: the user may already comment on something else, and this comment would land there.
    const outcome = await onSend({
      ids,
      async untilUploaded() {
        const mediaAssetIds = (await uploads).flatMap(({ assetId }) => assetId ?? []);
        // Without one of the photos, the user may want to change the text first.
        return mediaAssetIds.length === photos.length ? { ids, body, mediaAssetIds } : null;
      },
    });
    const unsent = { ...sent, photos: (await uploads).filter(({ assetId }) => assetId) };
    if (outcome === true) for (const { address } of photos) URL.revokeObjectURL(address);
    else if (outcome === false) await untilLaterSettled(key, sent);
    // If the thread was deleted, `moveDraft` has already put the text elsewhere.
    if (!drafts.getState()[key]?.sending.includes(sent)) return;
    change((draft) => ({ sending: draft.sending.filter((other) => other !== sent) }));
    if (outcome === true) return;
    const keptKey = outcome === false ? key : draftKey(userId, outcome);
    drafts.setState(({ [keptKey]: kept = NO_DRAFT }) => ({ [keptKey]: { ...kept, ...join(unsent, kept) } }));
  }

  const { onDrop, ...fileHandlers } = fileDropPasteHandlers(take, true);
  return (
    <form
      className={styles.composer}
      {...fileHandlers}
      // In the capture phase, because the board below also listens for drops, and would add the photo to the board, too.
      onDropCapture={onDrop}
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    >
      <textarea
        ref={textField}
        // biome-ignore lint/a11y/noAutofocus: the user has just placed a comment and wants to write it
        autoFocus={autoFocus}
        rows={1}
        value={words}
        aria-label={label}
        placeholder={photos.length > 0 ? t('project.review.describePhotos') : label}
        onFocus={() => onFocusChange?.(true)}
        onBlur={() => onFocusChange?.(false)}
        onChange={({ target: { value } }) => {
          change(() => ({ words: value, ids: newIds() }));
        }}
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
          disabled={!isWritten && !isSending}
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
