/*
 * Connects a guest to a shared board and shows the board once the connection is ready. GuestBoard
 * owns the connection and, when it ends or is replaced, saves the unsent edits in a ref that
 * belongs to its parent. ShownBoard builds the people, the presence and the canvas from the
 * connection, each depending on the one before. A null guest means that the board can only be
 * viewed, which decides the tools, the controls and whether other people are shown. The
 * connection's store supplies the title and the saving status.
 */
import { type RefObject, Suspense, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { OpenedGuestBoard } from '../../../shared/board/guestPage.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { BoardParticipants } from '../../board/people/BoardParticipants.tsx';
import { PeopleLayer } from '../../board/people/PeopleLayer.tsx';
import { createOwnPresence } from '../../board/people/people.ts';
import { BoardScreen } from '../../board/screen/BoardScreen.tsx';
import { ZoomControl } from '../../board/screen/ZoomControl.tsx';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { NodeToolbar } from '../../board/toolbar/NodeToolbar.tsx';
import { ToolRail } from '../../board/tools/ToolRail.tsx';
import { textOf } from '../../locales/index.ts';
import { createLiveBackEnd } from '../../project/live/liveBackEnd.ts';
import { createRecentPictures } from '../../project/pictures/recentPictures.ts';
import { addToast, useIsPhone } from '../../ui/index.ts';
import { BrandMark } from '../frame/BrandMark.tsx';
import { PreviewContext } from './documentPreviews.tsx';
import styles from './GuestPage.module.css';
import { createGuestAssets } from './guestAssets.ts';
import { connectGuest, type GuestConnection } from './guestConnection.ts';
import { editorFeature, viewerFeature } from './guestFeature.ts';
import { peopleOf } from './guestPeople.ts';

interface GuestBoardProps {
  /**
   * A new object here makes a new connection, even if its content is the same.
   */
  opened: OpenedGuestBoard;
  /** Edits that the last connection could not send. They outlive this component, which is replaced after a new password. */
  unsentEdits: RefObject<RowEdits | null>;
  /** Called when the connection has ended. Opening the link again returns the reason. */
  onEnded: () => void;
}

export function GuestBoard({ opened, unsentEdits, onEnded }: GuestBoardProps) {
  const { t } = useTranslation('guest');
  const [connection, setConnection] = useState<GuestConnection | null>(null);
  // The effect runs again if onEnded changes, so the parent must pass a stable function. A new one
  // on each render would keep closing and reopening the connection.
  useEffect(() => {
    // Both callbacks use the constant that this call assigns, so they must not run before
    // connectGuest has returned. Otherwise, reading it would throw an error.
    const connecting = connectGuest({
      opened,
      unsentEdits: unsentEdits.current,
      onReady() {
        // The connection has taken over these edits. If they stayed here, the page would still ask
        // before it is closed.
        unsentEdits.current = null;
        setConnection(connecting);
      },
      onEnded({ hasLostEdits }) {
        // Must happen before onEnded, which opens the link again and can remove this component.
        // The parent then reads the ref to tell the guest about waiting edits.
        unsentEdits.current = connecting.readUnsentEdits();
        // The guest may have been away when the connection returned.
        const toast = { type: 'error', duration: 0, replaceKey: 'guest-edits' } as const;
        if (hasLostEdits) addToast({ ...toast, message: textOf('guest:editsLost') });
        onEnded();
      },
    });
    addEventListener('offline', connecting.reconnect);
    return () => {
      removeEventListener('offline', connecting.reconnect);
      // The guest could still edit the board while the link was being opened again.
      unsentEdits.current = connecting.readUnsentEdits();
      // Shows the loading state again, so that no board is rendered with a connection that is
      // about to be disposed. The edits have to be read before the disposal as well.
      setConnection(null);
      connecting.dispose();
    };
  }, [opened, unsentEdits, onEnded]);
  if (!connection) return <div className={styles.loading} role="status" aria-label={t('loading')} />;
  return <ShownBoard opened={opened} connection={connection} />;
}

function ShownBoard({ opened, connection }: { opened: OpenedGuestBoard; connection: GuestConnection }) {
  const { boardId, canvasId, guest } = opened;
  const title = useStore(connection.state, (state) => state.title);
  useEffect(() => {
    document.title = `${title} – Tarvexbrd`;
  }, [title]);
  // Start of a chain: a new connection gives new people, these give a new presence, and that gives
  // a new canvas.
  const people = useMemo(() => peopleOf(opened, connection), [opened, connection]);
  const presence = useMemo(() => createOwnPresence(people), [people]);
  const canvas = useMemo(() => {
    const backEnd = createLiveBackEnd(connection);
    const board = createOpenBoard({ boardId, backEnd, readOnly: guest === null });
    const recent = createRecentPictures(connection.binding.snapshot);
    // Reads the snapshot anew on each change instead of keeping the first one, so that recent
    // pictures are compared with the current board.
    connection.subscribe(() => recent.follow(connection.binding.snapshot));
    const assets = { ...createGuestAssets(opened), isArriving: recent.has };
    const features = [guest ? editorFeature(connection) : viewerFeature];
    const assetContext = () => ({ canvasId });
    const view = {
      viewId: canvasId,
      // A function, so that the canvas gets the current title without being rebuilt when the title
      // changes.
      projectName: () => connection.state.getState().title,
      hasPhoneBar: guest === null,
      fillsWindow: true,
    };
    const created = createCanvas({ board, assets, features, ...view, publishDrag: presence.drag, assetContext });
    // Viewers can't edit, so they start with the tool for moving around.
    if (!guest) created.setTool('hand');
    return created;
  }, [opened, connection, presence, boardId, canvasId, guest]);
  // The effect itself does nothing. Its cleanup disposes the canvas when it is replaced or the
  // component unmounts.
  useEffect(() => () => canvas.dispose(), [canvas]);
  const isPhone = useIsPhone();
  // Viewers get the zoom control on every device. Guests who can edit get the phone controls on a
  // phone, and false, so nothing, on wider screens.
  const controls = guest ? isPhone && <PhoneControls /> : <ZoomControl />;
  return (
    <main className={styles.page}>
      <header className={styles.bar}>
        <div className={styles.place}>
          <BrandMark size={16} />
          <h1>{title}</h1>
          <ConnectionState connection={connection} isGuestWriting={guest !== null} />
        </div>
        {guest && <BoardParticipants people={people} />}
      </header>
      <PreviewContext value={{ ticket: opened.ticket, changes: connection.state }}>
        <BoardScreen canvas={canvas} controls={controls}>
          {guest && <PeopleLayer people={people} presence={presence} />}
        </BoardScreen>
      </PreviewContext>
    </main>
  );
}

/** A phone is too narrow for the toolbar that floats above the selection. */
function PhoneControls() {
  // The Suspense boundary encloses just the toolbar, so the tools and the zoom control stay
  // visible while it loads.
  return (
    <>
      <ToolRail />
      <div className={styles.dock} data-own-pointer data-dock>
        <Suspense fallback={null}>
          <NodeToolbar docked />
        </Suspense>
      </div>
      <ZoomControl />
    </>
  );
}

function ConnectionState({ connection, isGuestWriting }: { connection: GuestConnection; isGuestWriting: boolean }) {
  const { t } = useTranslation('guest');
  const { status, isUnsaved } = useStore(connection.state);
  useEffect(() => {
    if (!isUnsaved) return;
    // The edits exist only in this window until the server has them.
    const ask = (event: BeforeUnloadEvent) => event.preventDefault();
    addEventListener('beforeunload', ask);
    return () => removeEventListener('beforeunload', ask);
  }, [isUnsaved]);
  const saving = isUnsaved ? 'saving' : 'saved';
  // A lost connection takes precedence over the saving status. With a connection, an editing guest
  // with unsaved edits sees 'saving', and a viewer sees 'viewOnly' in any case.
  const shown = status === 'connected' ? (isGuestWriting ? saving : 'viewOnly') : 'reconnecting';
  return (
    <span className={styles.state} role="status">
      {t(`state.${shown}`)}
    </span>
  );
}
