/** Shows the pointers and selections of other users on a shared board, and which images they have open in the image editor. */
import { type CSSProperties, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { CollaborationParticipant } from '../../../shared/channels/boardCollaboration.ts';
import { useCanvas, useCanvasState, useViewport } from '../canvas/CanvasContext.ts';
import styles from './PeopleLayer.module.css';
import { type BoardPeople, type OwnPresence, participantName, userColorOf } from './people.ts';
import { usePointerOnBoard } from './usePointerOnBoard.ts';

/**
 * Keep `presence` the same object between renders. A new one makes the effect below unsubscribe,
 * call leave() on the old one and start again.
 */
interface PeopleLayerProps {
  people: BoardPeople;
  presence: OwnPresence;
}

/**
 * Works in both directions: it publishes this user's pointer and selection through `presence`, and
 * draws what the others have published. All hooks stand above the early return, so publishing goes
 * on even when nobody else is here.
 */
export function PeopleLayer({ people, presence }: PeopleLayerProps) {
  const canvas = useCanvas();
  const isMoving = useCanvasState((state) => state.isMoving);
  const { participants } = useStore(people.here);
  const profiles = useStore(people.profiles);
  const reviewing = useStore(people.reviewing);

  // The canvas also needs the list, and gets it again at each change, including an empty list
  // after the last person has left.
  useEffect(() => canvas.setParticipants(participants), [canvas, participants]);
  // `point` is created once per presence object, which gives the hook the stable function that it
  // requires.
  usePointerOnBoard(presence.point);
  useEffect(() => {
    // The subscription below reports only later changes, so a selection that already exists has to
    // be published here.
    presence.select(canvas.state.getState().selection.nodes);
    const releases = [
      canvas.state.subscribe(({ selection }, before) => {
        // The store also notifies about changes that have nothing to do with the selection.
        // Comparing the set by identity keeps those from being published.
        if (selection.nodes !== before.selection.nodes) presence.select(selection.nodes);
      }),
      canvas.board.store.subscribe(({ canRedo }, before) => {
        // The last drag was undone. If others receive both edits at once, they don't notice that the node has moved.
        if (canRedo && !before.canRedo) presence.drag(null);
      }),
    ];
    // Unsubscribes before leave(), so that no late change of the canvas publishes a selection
    // again after the presence was cleared.
    return () => {
      for (const release of releases) release();
      presence.leave();
    };
  }, [canvas, presence]);

  if (!participants.length) return null;
  return (
    <div className={styles.layer} data-moving={isMoving || undefined} aria-hidden="true">
      {participants.map((participant) => (
        <Person
          key={participant.sessionId}
          participant={participant}
          showsPointer={!reviewing.has(participant.sessionId)}
          name={participantName(participant, profiles)}
        />
      ))}
    </div>
  );
}

interface PersonProps {
  participant: CollaborationParticipant;
  name: string | undefined;
  showsPointer: boolean;
}

/**
 * Draws one session: an outline around each node it has selected or is editing, and its pointer.
 * Positions arrive in board coordinates and are converted with the viewport of this window, so
 * people with different zooms see the same place. At zoom 0.5 and an offset of 20, a board x of
 * 100 is drawn at 70.
 */
function Person({ participant, name, showsPointer }: PersonProps) {
  const { x, y, zoom } = useViewport();
  const scene = useCanvasState((state) => state.scene);
  const { t } = useTranslation('canvas');
  const { cursor, selection, actorUserId, editingNodeId } = participant;
  const color = { '--person': userColorOf(actorUserId) } as CSSProperties;
  // A node that is both selected and being edited gets a single outline, since a set drops the
  // duplicate.
  const ids = new Set([...selection, ...(editingNodeId ? [editingNodeId] : [])]);
  // Ids that this scene doesn't contain are skipped, because flatMap turns the empty array into
  // nothing.
  const selected = [...ids].flatMap((id) => scene.byId.get(id) ?? []);
  return (
    <div style={color}>
      {selected.map((item) => (
        <div
          key={item.id}
          className={styles.outline}
          style={{
            width: item.width * zoom,
            height: item.height * zoom,
            translate: `${item.x * zoom + x}px ${item.y * zoom + y}px`,
          }}
        >
          {item.id === editingNodeId && name && <span className={styles.editing}>{t('people.editing', { name })}</span>}
        </div>
      ))}
      {cursor && showsPointer && (
        <div className={styles.pointer} style={{ translate: `${cursor.x * zoom + x}px ${cursor.y * zoom + y}px` }}>
          <svg width="18" height="20" viewBox="0 0 18 20" aria-hidden="true">
            <path d="M2 1.5 16 11l-6.4 1L6 18z" strokeWidth="1.5" strokeLinejoin="round" />
          </svg>
          {name && <span className={styles.name}>{name}</span>}
        </div>
      )}
    </div>
  );
}
