/** Connects the main window's close handshake and page recovery with all services that could lose data. */
import type { AppWindow, Desktop } from '../../../desktop/contract.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { mainTexts } from '../../locales/index.ts';
import { type CloseLifecycle, type ClosePreparation, createNativeWindowCloseHandshake } from './closeHandshake.ts';
import {
  type CloseRecoveryChoice,
  showCloseRecoveryMessageBox,
  showRendererRecoveryMessageBox,
} from './messageBoxes.ts';
import { showCloseRecoveryDialog, showRendererRecoveryDialog } from './promptWindow.ts';
import {
  createRendererRecovery,
  installDevRecoveryTest,
  parseDevRecoveryTest,
  type RecoveryEvent,
  type RendererRecoveryParts,
} from './rendererRecovery.ts';
import { windowTheme } from './titleBar.ts';

/** With this exit code, the development runner starts the program again. */
const MANAGED_RESTART_EXIT_CODE = 75;

/** If the browser crashes again this soon after the program started, starting again doesn't help. */
const SHORTEST_RUN_SECONDS = 60;

export interface CloseProtectionPorts {
  fileLibrary: {
    movingUploads(): number;
    movingDownloads(): number;
    prepareForShutdown(lifecycle: CloseLifecycle): Promise<ClosePreparation>;
  };
  writeLeases: {
    isRendererLifecycleFenceCurrent(lifecycle: CloseLifecycle): boolean;
    prepareForShutdown(input: { reason: 'completed' } & CloseLifecycle): Promise<ClosePreparation>;
    markHeldLeasesReleasingForForcedExit(input: { reason: 'failed' }): Promise<unknown> | unknown;
  };
  /** Saves and closes the windows of single documents. Returns false if one stays open because it can't be saved. */
  closeDocumentWindows(): Promise<boolean>;
  /** Returns false if the library window is still adding files after a few seconds. */
  finishLibraryChanges(): Promise<boolean>;
  /** Sends the last edits of slides and tours while the write leases are still held. Never throws. */
  flushDocuments(): Promise<unknown>;
  hasUnconfirmedTeamChanges(): boolean;
  updates: {
    noteCloseChoice(choice: CloseRecoveryChoice | null, input: { aborted: boolean }): void;
    /**
     * Prevents an update from being installed at this exit, because it would replace the program while it starts again.
     */
    suspendInstallOnQuit(): void;
  };
  errorLog: {
    persist(entry: {
      source: 'main';
      level: 'error' | 'warn';
      message: string;
      context: Record<string, unknown>;
    }): unknown;
  };
}

export function installCloseProtection(
  window: AppWindow,
  {
    desktop,
    channels,
    ports,
    saveOtherWindows,
    recovery,
    env = process.env,
  }: {
    desktop: Desktop;
    channels: AppChannels;
    ports: CloseProtectionPorts;
    /** Returns false if another window has changes that can't be saved. They would be lost with the main window. */
    saveOtherWindows: () => Promise<boolean>;
    recovery: Pick<RendererRecoveryParts, 'noteBroken' | 'leavePage'>;
    env?: NodeJS.ProcessEnv;
  },
): void {
  const { application, dialogs, windows } = desktop;
  const managedRestart = !application.packaged && env.TARVEXBRD_DEV_RUNNER_MANAGED_RESTART === '1';
  const prepareForcedExit = () => ports.writeLeases.markHeldLeasesReleasingForForcedExit({ reason: 'failed' });

  async function prepareClose(lifecycle: CloseLifecycle): Promise<ClosePreparation> {
    const current =
      ports.writeLeases.isRendererLifecycleFenceCurrent(lifecycle) && Date.now() < lifecycle.mainLeaseFence.deadlineAt;
    if (current) {
      const library = await ports.fileLibrary.prepareForShutdown(lifecycle);
      if (!library.ready) return library;
      await ports.flushDocuments();
    }
    // Also call this if the page's confirmation is outdated, because it then returns the code that says why.
    return ports.writeLeases.prepareForShutdown({ reason: 'completed', ...lifecycle });
  }

  async function confirmClose({ window: closing }: { window: AppWindow }): Promise<boolean> {
    if (closing !== window) return true;
    const { uploads, libraryDownloads } = mainTexts(application.locale);
    const mayStop = async (count: number, texts: typeof uploads) =>
      count === 0 || (await dialogs.message(transfersMovingBox(closing, count, texts))) === 1;
    const isConfirmed =
      (await mayStop(ports.fileLibrary.movingUploads(), uploads)) &&
      (await mayStop(ports.fileLibrary.movingDownloads(), libraryDownloads)) &&
      (await saveOtherWindows());
    // Otherwise, a restart for an update would stay pending, and closing later would start the program again.
    if (!isConfirmed) ports.updates.noteCloseChoice('cancel', { aborted: false });
    return isConfirmed;
  }

  function emergencyExit({ restart }: { restart: boolean }): void {
    if (restart && managedRestart) application.exit(MANAGED_RESTART_EXIT_CODE);
    if (restart) restartAfterExit();
    application.exit(0);
  }

  function restartAfterExit(): void {
    ports.updates.suspendInstallOnQuit();
    application.relaunch();
  }

  // Without its windows, the program quits. To the user, it would have disappeared without a reason.
  application.on('browser-crashed', () => {
    const context = { type: 'browser-process-gone' };
    ports.errorLog.persist({ source: 'main', level: 'error', message: 'browser process gone', context });
    if (!managedRestart && process.uptime() >= SHORTEST_RUN_SECONDS) restartAfterExit();
  });

  const handshake = createNativeWindowCloseHandshake({
    channels,
    prepareClose,
    confirmClose,
    emergencyExit,
    prepareForcedExit,
    hasUnconfirmedTeamChanges: ports.hasUnconfirmedTeamChanges,
    async showBlockedDialog(input) {
      let choice: CloseRecoveryChoice | null = null;
      try {
        choice = await showCloseRecoveryDialog({
          ...input,
          windows,
          locale: application.locale,
          theme: windowTheme(input.window),
          showNativeMessageBox: (box) => showCloseRecoveryMessageBox(dialogs, box),
        });
        return choice;
      } finally {
        // Don't note "cancel" here: if it is too late to cancel, the program would close without installing the update.
        if (choice !== 'cancel') ports.updates.noteCloseChoice(choice, { aborted: input.signal.aborted });
      }
    },
    onCanceled: () => ports.updates.noteCloseChoice('cancel', { aborted: false }),
  });
  // Before its first load, the page has no unsaved work and can't answer, so waiting for it would be useless.
  window.page.once('did-finish-load', () => handshake.install(window));

  createRendererRecovery({
    ...recovery,
    showDialog: (input) =>
      showRendererRecoveryDialog({
        ...input,
        windows,
        locale: application.locale,
        theme: windowTheme(input.window),
        showNativeMessageBox: (box) => showRendererRecoveryMessageBox(dialogs, box),
      }),
    showDetailCode: !application.packaged,
    isCloseInProgress: handshake.isCloseInProgress,
    hasUnconfirmedTeamChanges: ports.hasUnconfirmedTeamChanges,
    prepareForcedExit,
    exitApp: emergencyExit,
    logEvent: (event) => ports.errorLog.persist(recoveryLogEntry(event)),
  }).install(window);

  if (!application.packaged) installDevRecoveryTest(window, parseDevRecoveryTest(env.TARVEXBRD_DEV_RECOVERY_TEST));
}

function transfersMovingBox(
  window: AppWindow,
  count: number,
  { message, detail, buttons }: ReturnType<typeof mainTexts>['uploads'],
) {
  return { window, type: 'question', message: message(count), detail, buttons, defaultId: 0, cancelId: 0 } as const;
}

function recoveryLogEntry(event: RecoveryEvent) {
  const gone = event.kind === 'gone';
  const { reason, exitCode, looping } = gone ? event : { reason: null, exitCode: null, looping: false };
  const messages = {
    gone: `screen process gone: ${reason}`,
    'unresponsive-reload': 'screen unresponsive: reloaded by the person',
    unresponsive: 'screen unresponsive',
  };
  return {
    source: 'main',
    level: gone ? 'error' : 'warn',
    message: messages[event.kind],
    context: { type: gone ? 'render-process-gone' : 'renderer-unresponsive', reason, exitCode, looping },
  } as const;
}
