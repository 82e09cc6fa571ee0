/** Shows the pointers of other people who have the same review open. */

import { type CSSProperties, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { useCanvasState, useViewport } from '../../board/canvas/CanvasContext.ts';
import { type BoardPeople, participantName, userColorOf } from '../../board/people/people.ts';
import { usePointerOnBoard } from '../../board/people/usePointerOnBoard.ts';
import { useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import styles from './LiveReviewCursors.module.css';
import { createLiveReview, type LiveCursor, type LiveReview } from './liveReview.ts';
import { COMMENT_TOOL, reviewUi } from './reviewUi.ts';

interface LiveReviewLayerProps {
  userId: string;
  boardId: ProjectId;
  people: BoardPeople;
}

/** Connects when the review is first opened, and disconnects when the board is closed. */
export function LiveReviewLayer({ userId, boardId, people }: LiveReviewLayerProps) {
  const isPanelOpen = useIsPanelOpen('reviews');
  const isAtThread = useStore(reviewUi, ({ threadId, draft }) => threadId !== null || draft !== null);
  const isChoosingPlace = useCanvasState(({ tool }) => tool === COMMENT_TOOL);
  // Any of the three is enough: the open panel, an open thread or draft, or the comment tool.
  const isReviewing = isPanelOpen || isAtThread || isChoosingPlace;
  // Never returns to false while the board is open. Leaving the review therefore only hides the
  // pointers, and opening it again needs no new connection.
  const [hasReviewed, setHasReviewed] = useState(false);
  // Others find the name for a pointer by this id, and it changes when the board reconnects.
  const sessionId = useStore(people.here, () => people.ownSession());
  const [live, setLive] = useState<LiveReview | null>(null);
  useEffect(() => {
    if (isReviewing) setHasReviewed(true);
  }, [isReviewing]);
  // Waits for the first review and for a session id. When the id changes, the cleanup closes the
  // old connection before a new one is created with the new id.
  useEffect(() => {
    if (!hasReviewed || !sessionId) return;
    const joined = createLiveReview({ userId, boardId, sessionId });
    setLive(joined);
    return () => {
      // Without this, `JoinedReview` would go on rendering a closed review while there is no new
      // session id.
      setLive(null);
      joined.close();
    };
  }, [hasReviewed, sessionId, userId, boardId]);
  return live && <JoinedReview live={live} people={people} isReviewing={isReviewing} />;
}

/**
 * Defined outside the component, so it stays the same function in every render.
 */
const tellNobody = () => {};

interface JoinedReviewProps {
  live: LiveReview;
  people: BoardPeople;
  isReviewing: boolean;
}

function JoinedReview({ live, people, isReviewing }: JoinedReviewProps) {
  const { cursors } = useStore(live.store);
  const { participants } = useStore(people.here);
  const profiles = useStore(people.profiles);
  const { x, y, zoom } = useViewport();
  usePointerOnBoard(isReviewing ? live.point : tellNobody);
  useEffect(() => {
    // It isn't enough to stop reporting positions, because the last one would remain in effect.
    // Null withdraws it.
    if (!isReviewing) live.point(null);
  }, [live, isReviewing]);

  // All boards of a project share one review, so hide the pointers of people on other boards.
  const shown = isReviewing ? participants.filter(({ sessionId }) => memberOf(cursors, sessionId)) : [];
  // `shown` is a new array in each render, and each pointer movement causes one. As a string, the
  // same people in the same order compare as equal, so the effect below only runs when they
  // change.
  const sessions = shown.map(({ sessionId }) => sessionId).join(' ');
  useEffect(() => {
    // `true` replaces the state. Otherwise, zustand would merge the set into a plain object.
    people.reviewing.setState(new Set(sessions.split(' ')), true);
    return () => people.reviewing.setState(new Set(), true);
  }, [people, sessions]);

  return (
    <svg className={styles.layer} aria-hidden="true">
      <g transform={`translate(${x} ${y}) scale(${zoom})`}>
        <LiveReviewCursors
          zoom={zoom}
          cursors={shown.flatMap((person) => {
            // The session identifies the pointer, and the user its color. Two windows of one
            // account therefore show two pointers in the same color.
            const { sessionId: actorSessionId, actorUserId } = person;
            const cursor = memberOf(cursors, actorSessionId);
            const name = participantName(person, profiles);
            return cursor ? { ...cursor, actorSessionId, color: userColorOf(actorUserId), name } : [];
          })}
        />
      </g>
    </svg>
  );
}

/**
 * A position in board coordinates, together with what is needed to draw it for one session.
 */
interface ReviewCursor extends LiveCursor {
  actorSessionId: string;
  color: string;
  name: string | undefined;
}

/** The pointers keep their size on the screen at every zoom level. */
function LiveReviewCursors({ cursors, zoom }: { cursors: readonly ReviewCursor[]; zoom: number }) {
  const isMoving = useCanvasState((state) => state.isMoving);
  // The parent group scales by `zoom`, and each pointer by its inverse. At zoom 2 and with the
  // board moved by 30, x = 100 is drawn at 100 * 2 + 30 = 230, but the shape has the scale 2 * 0.5
  // = 1.
  return cursors.map(({ actorSessionId, color, name, x, y }) => (
    <g
      key={actorSessionId}
      className={styles.pointer}
      data-review-pointer
      data-moving={isMoving || undefined}
      style={{ '--person': color, transform: `translate(${x}px, ${y}px) scale(${1 / zoom})` } as CSSProperties}
    >
      <path d="M 0 0 L 4 17 L 8 10 L 15 9 Z" />
      <circle cx="18" cy="18" r="4" />
      {name && (
        <text x="27" y="22">
          {name}
        </text>
      )}
    </g>
  ));
}
