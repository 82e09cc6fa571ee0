import { Suspense, useEffect } from 'react';
import { useStore } from 'zustand';
import type { SessionUser } from '../../shared/channels/auth.ts';
import { AI_TOOLS } from '../ai/allTools.ts';
import { useAccountJobs } from '../ai/run/useAccountJobs.ts';
import { registerAiTools, toolPages } from '../ai/tools/registry.ts';
import { useUnsyncedEdits } from '../documents/office/newVersions.ts';
import { UnopenedFile } from '../documents/office/UnopenedFile.tsx';
import { useConflictCopyNotice } from '../documents/slides/useConflictCopyNotice.ts';
import { useUnsentDrafts } from '../documents/useUnsentDrafts.ts';
import { HelpGuideProvider } from '../home/help/HelpGuideProvider.tsx';
import { IMAGE_EDITOR_TOOLS } from '../imageEditor/ai/editorTools.ts';
import { useLibraryRequests } from '../library/board/useLibraryRequests.ts';
import { FileViewer } from '../library/files/FileViewer.tsx';
import { useFileTransfers } from '../library/files/transfers.ts';
import { useDocumentSearch } from '../library/materials/useDocumentSearch.ts';
import { useDropsOnDocuments } from '../library/useDropsOnDocuments.ts';
import { windowClose } from '../platform/closing/index.ts';
import { removeDraftsOfDeletedAccount } from '../platform/drafts/drafts.ts';
import { loadOnDemand } from '../platform/pages/loadOnDemand.tsx';
import { loadWhileIdle } from '../platform/pages/loadWhileIdle.ts';
import { usePlace } from '../platform/pages/navigation.ts';
import { PageView } from '../platform/pages/PageView.tsx';
import { outerPageOf, registerPages } from '../platform/pages/pageRegistry.ts';
import { onAccountCleanup } from '../platform/session/accountCleanup.ts';
import { clearStorageOfDeletedAccount } from '../platform/session/accountStorage.ts';
import { useAccountProjects } from '../project/useAccountProjects.ts';
import { InviteLinkDialog } from '../sharing/links/InviteLinkDialog.tsx';
import { ShareDialog } from '../sharing/ShareDialog.tsx';
import { TeamDialog } from '../sharing/teams/TeamDialog.tsx';
import { useIsPhone } from '../ui/index.ts';
import { AiConnectNotice } from './account/AiConnectNotice.tsx';
import { SignupSurveyPrompt } from './account/survey/SignupSurveyPrompt.tsx';
import { ClosingOverlay } from './frame/ClosingOverlay.tsx';
import { TopBar } from './frame/TopBar.tsx';
import { useBrokenPage } from './frame/useBrokenPage.ts';
import { useUnusedFiles } from './frame/useUnusedFiles.ts';
import styles from './MainWindow.module.css';
import { afterTypeface, EDITORS, PAGES } from './pages/pages.ts';
import { SignInAgain } from './signIn/SignInScreen.tsx';
import { signOut } from './signIn/signOut.ts';

const MobileBar = loadOnDemand(async () => ({ default: (await import('./frame/MobileBar.tsx')).MobileBar }));
const MobileHome = loadOnDemand(async () => ({ default: (await import('../home/mobile/MobileHome.tsx')).MobileHome }));

onAccountCleanup(removeDraftsOfDeletedAccount);
onAccountCleanup(clearStorageOfDeletedAccount);
const TOOLS = [...AI_TOOLS, ...IMAGE_EDITOR_TOOLS];
registerAiTools(TOOLS);
registerPages(afterTypeface({ ...PAGES, ...toolPages(TOOLS) }));

/** The window of a signed-in account. It stays mounted while the user has to sign in again, so that no work is lost. */
export function AccountWindow({ user, locked }: { user: SessionUser; locked: boolean }) {
  const closing = useStore(windowClose.store, (store) => store.closing);
  useEffect(() => loadWhileIdle(EDITORS), []);
  const isPhone = useIsPhone();
  useBrokenPage();
  useAccountProjects();
  useUnsentDrafts(user.id);
  useConflictCopyNotice();
  useAccountJobs();
  useLibraryRequests();
  useDropsOnDocuments();
  useUnusedFiles();
  useDocumentSearch();
  useFileTransfers(user.id);
  useUnsyncedEdits(user.id);
  return (
    <HelpGuideProvider userId={user.id}>
      <div className={styles.window} data-window inert={closing !== false || locked}>
        <Suspense fallback={null}>{isPhone ? <MobileBar user={user} /> : <TopBar user={user} />}</Suspense>
        <ShownPage isPhone={isPhone} />
      </div>
      <Suspense fallback={null}>
        <SignupSurveyPrompt user={user} />
        {locked && <SignInAgain user={user} />}
      </Suspense>
      <Suspense fallback={null}>
        <ShareDialog user={user} />
        <TeamDialog user={user} />
        {!locked && <InviteLinkDialog user={user} signOut={signOut} />}
        <AiConnectNotice />
        <FileViewer />
        <UnopenedFile />
      </Suspense>
      <ClosingOverlay />
    </HelpGuideProvider>
  );
}

/** Only the list of projects has a phone layout. All other pages stay mounted when the width of the window changes. */
function ShownPage({ isPhone }: { isPhone: boolean }) {
  const { route, params } = usePlace();
  const outer = outerPageOf(route);
  return (
    // The key resets the scroll position when the page changes.
    <main key={outer} className={styles.page}>
      <Suspense fallback={null}>
        {isPhone && route === 'home' && params.in !== 'trash' ? (
          <MobileHome />
        ) : (
          <PageView route={outer} inner={outer === route ? undefined : route} params={params} />
        )}
      </Suspense>
    </main>
  );
}
