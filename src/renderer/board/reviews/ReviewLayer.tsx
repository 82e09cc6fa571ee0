/** The review on the board itself: pins, the thread that is read beside its pin, and the one that is begun. */
import { Check } from 'lucide-react';
import { memo, type ReactNode, useEffect, useMemo, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { Point } from '../../../shared/board/model.ts';
import type { BoardReviewAnchor, BoardReviewThread } from '../../../shared/channels/boardReview.ts';
import { Avatar, useEscape } from '../../ui/index.ts';
import { useCanvas, useCanvasState, useViewport } from '../canvas/CanvasContext.ts';
import type { Scene } from '../canvas/scene.ts';
import type { BoardReview } from './boardReview.ts';
import { CommentComposer } from './CommentComposer.tsx';
import styles from './ReviewLayer.module.css';
import { clearDesk, openThread, reviewDesk } from './reviewDesk.ts';
import { tellUnlessDone } from './reviewTexts.ts';
import { ThreadCard } from './ThreadCard.tsx';

interface ReviewLayerProps {
  review: BoardReview;
  /** Threads at a place, not at a thing, belong here. */
  takesPlaces: boolean;
}

/** Several threads at one thing stand side by side, in window pixels. */
const PIN_STEP = 22;

export function ReviewLayer({ review, takesPlaces }: ReviewLayerProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const { threads, unread } = useStore(review.store);
  const { threadId, draft } = useStore(reviewDesk);
  const scene = useCanvasState((state) => state.scene);
  const { x, y, zoom } = useViewport();
  useEffect(() => {
    reviewDesk.setState({ takesPlaces });
    return clearDesk;
  }, [takesPlaces]);
  useEscape(draft !== null, () => openThread(null));

  const pins = useMemo(
    () => pinsOf(threads, threadId, { scene, takesPlaces }),
    [threads, threadId, scene, takesPlaces],
  );
  const opened = threads.find(({ id }) => id === threadId);
  const draftPlace = draft && placeOf(draft, { scene, takesPlaces });
  const inWindow = ({ x: left, y: top }: Point) => ({ x: left * zoom + x, y: top * zoom + y });
  const openedPin = pins.find(({ thread }) => thread.id === threadId);

  return (
    <>
      <div className={styles.pins} style={{ translate: `${x}px ${y}px` }}>
        {pins.map(({ thread, place, step }) => (
          <Pin
            key={thread.id}
            thread={thread}
            left={place.x * zoom + step * PIN_STEP}
            top={place.y * zoom}
            isUnread={unread.has(thread.id)}
            isOpen={thread.id === threadId}
          />
        ))}
        {draftPlace && (
          <span className={styles.draft} style={{ translate: `${draftPlace.x * zoom}px ${draftPlace.y * zoom}px` }} />
        )}
      </div>
      {opened && (
        <Beside place={openedPin ? inWindow(openedPin.place) : null}>
          <ThreadCard key={opened.id} review={review} assets={canvas.assets} thread={opened} />
        </Beside>
      )}
      {draft && draftPlace && (
        <Beside place={inWindow(draftPlace)}>
          <div className={styles.new}>
            <CommentComposer
              name="new"
              userId={review.userId}
              assets={canvas.assets}
              label={t('project.review.writeComment')}
              autoFocus
              onSend={async (comment) => {
                const isSent = await tellUnlessDone(review.begin(draft, comment));
                if (isSent) openThread(null);
                return isSent;
              }}
            />
          </div>
        </Beside>
      )}
    </>
  );
}

interface Ground {
  scene: Scene;
  takesPlaces: boolean;
}

/** Resolved threads are out of the way until somebody opens one from the list. */
function pinsOf(threads: readonly BoardReviewThread[], threadId: string | null, ground: Ground) {
  const steps = new Map<string, number>();
  return threads
    .filter(({ status, id }) => status === 'open' || id === threadId)
    .toSorted((a, b) => a.createdAt.localeCompare(b.createdAt))
    .flatMap((thread) => {
      const place = placeOf(thread.anchor, ground);
      if (!place) return [];
      const key = thread.anchor.nodeId ?? thread.id;
      const step = steps.get(key) ?? 0;
      steps.set(key, step + 1);
      return { thread, place, step };
    });
}

/** Null when what it was pinned to is gone, or lies on another board. */
function placeOf({ kind, x, y, nodeId }: BoardReviewAnchor, { scene, takesPlaces }: Ground): Point | null {
  if (kind === 'board') return takesPlaces ? { x, y } : null;
  const item = scene.byId.get(nodeId);
  if (!item) return null;
  // A frame has its name at the other corner.
  return { x: item.node.type === 'frameNode' ? item.x + item.width : item.x, y: item.y };
}

interface PinProps {
  thread: BoardReviewThread;
  left: number;
  top: number;
  isUnread: boolean;
  isOpen: boolean;
}

/** Rendered anew when the zoom changes, not while the board is pushed. */
const Pin = memo(function Pin({ thread, left, top, isUnread, isOpen }: PinProps) {
  const { t } = useTranslation('tools');
  const [first] = thread.comments;
  const name = first?.authorDisplayName ?? t('project.review.somebody');
  const label = t('project.review.pin', { name, words: first?.body ?? t('project.review.deletedComment') });
  return (
    <button
      type="button"
      className={styles.pin}
      style={{ translate: `${left}px ${top}px` }}
      aria-label={label}
      aria-expanded={isOpen}
      title={first?.body ?? undefined}
      data-own-pointer
      data-unread={isUnread || undefined}
      onClick={() => openThread(isOpen ? null : thread.id)}
    >
      {thread.status === 'resolved' ? <Check size={16} aria-hidden /> : <Avatar name={name} size={20} />}
    </button>
  );
});

/** Right of its pin, or left of it where the window ends; without a pin at the edge of the board. */
function Beside({ place, children }: { place: Point | null; children: ReactNode }) {
  const { viewport } = useCanvas();
  // A panel that opens narrows the board without moving it.
  const width = useSyncExternalStore(viewport.subscribe, () => viewport.size().width);
  const { height } = viewport.size();
  const right = place ? place.x + 36 : width - CARD.width - MARGIN;
  const left = right + CARD.width + MARGIN > width && place ? place.x - CARD.width - 12 : right;
  const top = place ? place.y - 30 : TOP;
  return (
    <div
      className={styles.beside}
      style={{
        left: clamp(left, RAIL, width - CARD.width - MARGIN),
        top: clamp(top, TOP, height - CARD.least - MARGIN),
      }}
      data-own-pointer
    >
      {children}
    </div>
  );
}

const CARD = { width: 320, least: 260 };
const MARGIN = 12;
/** Below the name of the board, and beside the tools. */
const TOP = 60;
const RAIL = 96;

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
