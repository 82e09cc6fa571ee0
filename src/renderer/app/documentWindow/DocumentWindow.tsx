import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain, useMainEvent } from '../../bridge/index.ts';
import { UnopenedFile } from '../../documents/office/UnopenedFile.tsx';
import { useDropsOnDocuments } from '../../library/useDropsOnDocuments.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { usePlace } from '../../platform/pages/navigation.ts';
import type { PageRoute } from '../../platform/pages/pageRegistry.ts';
import { useProfileNameUpdates } from '../../platform/session/accountName.ts';
import { accountOf, useSession } from '../../platform/session/session.ts';
import { isHomeProject } from '../../project/access/homeProject.ts';
import { followLostAccess } from '../../project/access/lostAccess.ts';
import { projects } from '../../project/index.ts';
import { readProjectsOnce } from '../../project/readProjects.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { confirm } from '../../ui/index.ts';
import { FullWindowMessage } from '../FullWindowMessage.tsx';
import { ClosingOverlay } from '../frame/ClosingOverlay.tsx';
import { useUnusedFiles } from '../frame/useUnusedFiles.ts';
import styles from './DocumentWindow.module.css';

/**
 * A window with one document, and without the frame of the main window. It closes with its account, and hides the document when
 * the account loses access to it.
 */
export function DocumentWindow({
  route,
  boardId,
  children,
}: {
  route: PageRoute;
  boardId: ProjectId;
  children: ReactNode;
}) {
  // The document stays open while the session is expired, so that no edits are lost.
  const user = accountOf(useSession());
  const userId = user?.id;
  const { t } = useTranslation();
  const [hasRights, setRights] = useState(false);
  const [isLost, setLost] = useState(false);
  const closing = useStore(windowClose.store, (state) => state.closing);
  useSavingBeforeClose();
  useDropsOnDocuments();
  useUnusedFiles();
  useOtherPages(route, boardId);
  // Without the profile name, review comments would be signed with the email address, which clients see in PDFs.
  useProfileNameUpdates(user);
  useEffect(() => {
    if (userId) void readProjectsOnce().then(() => setRights(true));
  }, [userId]);
  useEffect(() => (hasRights ? followLostAccess(boardId, setLost) : undefined), [hasRights, boardId]);
  useEffect(() => (hasRights ? retryMissingProject(boardId) : undefined), [hasRights, boardId]);
  if (isLost) {
    const detail = `${t('board.accessEnded')} ${t('board.anyUnsentOnHome')}`;
    return <FullWindowMessage role="alert" title={document.title} detail={detail} />;
  }
  return (
    <>
      {/* The window closes as soon as everything is saved, so later edits would be lost. */}
      <div className={styles.window} inert={closing !== false}>
        {userId && hasRights && children}
        <UnopenedFile />
      </div>
      <ClosingOverlay />
    </>
  );
}

/** Work that is canceled if the window closes, by the code with which it refuses that. */
const RUNNING_WORK: Readonly<Record<string, 'exporting' | 'importing'>> = {
  close_export_running: 'exporting',
  close_import_running: 'importing',
};

/**
 * Reads the projects again if the server could not be reached when the window opened. Otherwise, a document of a shared
 * project would stay read-only until the window is closed.
 */
function retryMissingProject(boardId: ProjectId): () => void {
  const retry = () => {
    // Project lists never contain the hidden home project.
    if (!isHomeProject(boardId) && !findBoard(projects.store.getState().projects, boardId)) void readProjectsOnce();
  };
  addEventListener('online', retry);
  addEventListener('focus', retry);
  return () => {
    removeEventListener('online', retry);
    removeEventListener('focus', retry);
  };
}

function useSavingBeforeClose(): void {
  const { t } = useTranslation();
  const isAsking = useRef(false);
  useEffect(() => {
    // Save on blur: closing the main window also closes this one, and the user has to leave this window for that.
    const save = () => void windowClose.flush().catch(() => {}); // The document shows that it isn't saved.
    addEventListener('blur', save);
    return () => removeEventListener('blur', save);
  }, []);
  useMainEvent('library:document-close-request', async () => {
    // The user may try to close the window again while it is saving, or while the question is open.
    if (windowClose.store.getState().closing) return;
    if (isAsking.current) return void invokeMain('library:keep-document-open');
    // This also releases the document. Otherwise nobody could edit it until its lease expires.
    const refusal = await windowClose.freezeAndDrain();
    if (refusal) {
      // The question blocks the window from now on, and the user may decide to keep it open.
      windowClose.thaw();
      console.warn('[document-window] not saved:', refusal);
      void invokeMain('library:keep-document-open');
      const work = RUNNING_WORK[refusal] ?? 'unsaved';
      isAsking.current = true;
      const isConfirmed = await confirm({
        title: t(`documentWindow.${work}`),
        message: t(`documentWindow.${work}Detail`),
        confirmLabel: t(work === 'unsaved' ? 'documentWindow.closeAnyway' : 'documentWindow.closeAndCancel'),
        danger: true,
      });
      isAsking.current = false;
      if (!isConfirmed) return;
    }
    void invokeMain('library:close-document');
  });
}

/** Links to the project or its boards open them in the main window. */
function useOtherPages(route: PageRoute, boardId: ProjectId): void {
  const place = usePlace();
  const isElsewhere = place.route !== route;
  useEffect(() => {
    if (!isElsewhere) return;
    const found = findBoard(projects.store.getState().projects, boardId);
    // The channel needs a folder, but projects of other users have none here.
    const projectId: string = found?.project.id ?? boardId;
    const link = { projectId, boardId, kind: 'personal' } as const;
    void invokeMain('library:open-project', link).then(() => invokeMain('library:close-document'));
  }, [isElsewhere, boardId]);
}

export function showInTitleBar(title: string): void {
  document.title = title;
}

/** Opens the document for which the window was created, unless the address already contains another one. */
export function startAt(link: string, title: string | null): void {
  if (!location.hash) history.replaceState(null, '', link);
  if (title) showInTitleBar(title);
}
