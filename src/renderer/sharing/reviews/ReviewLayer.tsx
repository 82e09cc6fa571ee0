/** The comments on the board: pins, the open thread beside its pin, and the draft of a new thread. */
import { Check } from 'lucide-react';
import { memo, type ReactNode, useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardReviewAnchor, BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import { useCanvas, useCanvasState, useViewport } from '../../board/canvas/CanvasContext.ts';
import { useBoardSession } from '../../project/session/BoardSessionContext.ts';
import { useEscape, useIsPhone } from '../../ui/index.ts';
import { AuthorAvatar } from './AuthorAvatar.tsx';
import type { BoardReview } from './boardReview.ts';
import { CommentComposer, followArrivedDrafts, moveDraft } from './CommentComposer.tsx';
import { unsentDraftName } from './persistComments.ts';
import styles from './ReviewLayer.module.css';
import { cardPlace, pinLeft, pinsOf, type Spot, spotOf } from './reviewPins.ts';
import { checkReviewChange, showReviewFailure } from './reviewTexts.ts';
import {
  closeSentDrafts,
  keepDraftPlace,
  openRequestedThread,
  openThread,
  resetReviewUi,
  reviewUi,
  sendNewThread,
} from './reviewUi.ts';
import { ThreadCard } from './ThreadCard.tsx';

/**
 * Combines the threads from `review.store` with `reviewUi`, which knows what is open. The effects
 * look after texts that would otherwise be lost when a thread, a draft or the board closes.
 * Rendering then places the pins, the marks of new comments, and the open thread or composer.
 */
export function ReviewLayer({ review }: { review: BoardReview }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const { canvasId } = useBoardSession();
  const { userId, boardId } = review;
  const { status, canWrite, threads, unread } = useStore(review.store);
  const { threadId, draft, draftName, sending, unsent } = useStore(reviewUi);
  const scene = useCanvasState((state) => state.scene);
  const { x, y, zoom } = useViewport();
  // Before the review is ready, a missing permission doesn't count as read-only yet.
  const isReadOnly = status === 'ready' && !canWrite;
  useEffect(() => reviewUi.setState({ isReadOnly }), [isReadOnly]);
  useEffect(
    () => () => {
      // Must be read before the reset, and from the store, because the values of the render may be
      // outdated by now. The unsent texts are then joined in the draft named after the board,
      // which a composer without its own `draftName` uses.
      const { unsent } = reviewUi.getState();
      resetReviewUi();
      for (const { draftName } of unsent) moveDraft(userId, draftName, boardId);
    },
    [userId, boardId],
  );
  useEffect(() => {
    if (!draftName) return;
    return () => {
      // A draft that could not be sent keeps its own name and is listed in `unsent`, so its text
      // must stay where it is. This is checked when the field closes, not when it opens.
      const isKept = reviewUi.getState().unsent.some((thread) => thread.draftName === draftName);
      // After the text field was closed, the text is offered in the next new comment.
      if (!isKept) moveDraft(userId, draftName, boardId);
    };
  }, [draftName, userId, boardId]);
  // Each change of the threads ends the old subscription and checks all drafts against the new
  // comment ids.
  useEffect(() => followArrivedDrafts(userId, threads, closeSentDrafts), [userId, threads]);
  // Runs again whenever the threads change, not only when the board opens.
  useEffect(() => openRequestedThread(canvas, threads), [canvas, threads]);
  useEffect(() => keepDraftPlace(canvas), [canvas]);
  // Closing the draft this way loses no text, because the cleanup above moves it.
  useEscape(draft !== null, () => openThread(null));

  // Doesn't depend on the viewport, so panning and zooming reuse the pins.
  const pins = useMemo(() => pinsOf(threads, threadId, { scene, canvasId }), [threads, threadId, scene, canvasId]);
  const opened = threads.find(({ id }) => id === threadId);
  const placeOf = (anchor: BoardReviewAnchor) => spotOf({ anchor, canvasId }, { scene, canvasId });
  const draftSpot = draft && placeOf(draft);
  // Comments on their way and comments that failed both keep a mark on the board. An anchor
  // without a spot is left out below.
  const waiting = [...sending, ...unsent.map((thread) => thread.draft)];
  // Several new comments on one item share a pin.
  const newSpots = new Map(
    [draftSpot, ...waiting.map(placeOf)].flatMap((spot) => (spot ? [[`${spot.x} ${spot.y}`, spot] as const] : [])),
  );
  // Undefined if the open thread has no pin on this canvas. Its card is then shown without a spot,
  // as being elsewhere.
  const openedPin = pins.find(({ thread }) => thread.id === threadId);
  // Remembers the thread after it has disappeared from `threads`, because its anchor is still
  // needed then.
  const lastOpened = useRef<{ thread: BoardReviewThread; isHere: boolean }>(null);
  // If the id is still open but its thread is gone, somebody has deleted it. If the user closes it
  // or opens another one, `threadId` no longer matches the remembered thread, and nothing is
  // moved. An id that was never found in `threads` doesn't match either.
  useEffect(() => {
    if (opened) lastOpened.current = { thread: opened, isHere: openedPin !== undefined };
    else if (canWrite && lastOpened.current?.thread.id === threadId) keepReply(review, lastOpened.current);
  }, [review, canWrite, threadId, opened, openedPin]);

  return (
    <>
      <div className={styles.pins} style={{ translate: `${x}px ${y}px` }}>
        {pins.map(({ thread, spot, step }) => (
          <PinButton
            key={thread.id}
            review={review}
            thread={thread}
            left={pinLeft(spot, zoom)}
            top={spot.y * zoom + step * PIN_STEP}
            isAtThing={spot.width !== null}
            isUnread={unread.has(thread.id)}
            isOpen={thread.id === threadId}
          />
        ))}
        {[...newSpots].map(([key, spot]) => (
          <span
            key={key}
            className={styles.draft}
            style={{ translate: `${pinLeft(spot, zoom)}px ${spot.y * zoom}px` }}
            data-at-thing={spot.width !== null || undefined}
          />
        ))}
      </div>
      {opened && (
        <Beside spot={openedPin?.spot ?? null}>
          <ThreadCard key={opened.id} review={review} assets={canvas.assets} thread={opened} isElsewhere={!openedPin} />
        </Beside>
      )}
      {draft && draftSpot && (
        <Beside spot={draftSpot}>
          <div className={styles.new}>
            <CommentComposer
              key={draftName}
              name={draftName ?? boardId}
              userId={userId}
              assets={canvas.assets}
              label={t('project.review.writeComment')}
              autoFocus
              onSend={({ ids, untilUploaded }) =>
                sendNewThread(draft, unsentDraftName(boardId, ids.threadId), async () => {
                  const comment = await untilUploaded();
                  // Null means that a photo failed, so no thread is begun and the result is false.
                  // `draft` and `canvasId` come from the render in which the user sent the
                  // comment, so choosing another place during the upload doesn't move it.
                  return comment !== null && checkReviewChange(review.begin(draft, canvasId, comment));
                })
              }
            />
          </div>
        </Beside>
      )}
    </>
  );
}

/** If somebody deletes the open thread while the user writes a reply, the reply becomes a new comment in the same place. */
function keepReply(
  { userId, boardId }: BoardReview,
  { thread, isHere }: { thread: BoardReviewThread; isHere: boolean },
): void {
  // Includes replies that are still being sent, since their thread can't receive them any more.
  // False means that nothing was written.
  if (!moveDraft(userId, thread.id, boardId, { isLost: true })) {
    // Comments that could not be sent are only shown again when no thread is open.
    openThread(null);
    return;
  }
  showReviewFailure('gone');
  // Without a `draftName`, the composer opens the draft of the board, which `moveDraft` has just
  // filled. If the thread had no pin here, no composer opens, and the text waits there for the
  // next new comment.
  reviewUi.setState({ threadId: null, draft: isHere ? thread.anchor : null, draftName: null });
}

/** The vertical distance between pins at the same node, in window pixels. */
const PIN_STEP = 32;

/**
 * `left` and `top` contain the zoom but not the position of the board, which the surrounding
 * element adds. They therefore stay the same during panning, and the memoized button is skipped.
 */
interface PinButtonProps {
  review: BoardReview;
  thread: BoardReviewThread;
  left: number;
  /**
   * Includes the step between pins at the same node: with y = 100, zoom 0.5 and step 2, it is 100
   * * 0.5 + 2 * 32 = 114.
   */
  top: number;
  isAtThing: boolean;
  isUnread: boolean;
  isOpen: boolean;
}

/** Memoized, so that it renders again when the zoom changes, but not while the board is panned. */
const PinButton = memo(function PinButton({ review, thread, left, top, isAtThing, isUnread, isOpen }: PinButtonProps) {
  const { t } = useTranslation('tools');
  // The first comment represents the whole thread. It may be missing or have no body, so the name
  // and the label have substitutes.
  const [first] = thread.comments;
  const name = first?.authorDisplayName ?? t('project.review.somebody');
  const label = t('project.review.pin', { name, words: first?.body ?? t('project.review.deletedComment') });
  return (
    <button
      type="button"
      className={styles.pin}
      style={{ translate: `${left}px ${top}px` }}
      aria-label={label}
      aria-pressed={isOpen}
      title={first?.body ?? undefined}
      data-at-thing={isAtThing || undefined}
      data-own-pointer
      data-unread={isUnread || undefined}
      onClick={() => openThread(isOpen ? null : thread.id)}
    >
      {thread.status === 'resolved' ? (
        <Check size={16} aria-hidden />
      ) : (
        <AuthorAvatar review={review} comment={first} name={name} size={20} />
      )}
    </button>
  );
});

/**
 * Places the card or the composer next to its spot, and follows when the board moves. `spot` is
 * null for a thread that has no pin here.
 */
function Beside({ spot, children }: { spot: Spot | null; children: ReactNode }) {
  // React calls `subscribe` and `size` without their object, so they can't rely on `this`. `size`
  // must also return the same value until it changes, or React would render endlessly.
  const { viewport } = useCanvas();
  const isPhone = useIsPhone();
  // Opening a panel changes the width of the board without changing its viewport.
  const size = useSyncExternalStore(viewport.subscribe, viewport.size);
  // Not used on a phone, where the stylesheet alone determines the position.
  const { x, y } = cardPlace(spot, useViewport(), size);
  return (
    <div className={styles.beside} style={isPhone ? {} : { left: x, top: y }} data-own-pointer data-composer>
      {children}
    </div>
  );
}
