/**
 * Keeps an installed program up to date: at launch behind the splash, later in the background. An update is installed
 * only at a start or when the user asks for it. If an update fails, the program starts and runs normally.
 */
import type { Application, AppWindow, Power, Updater } from '../../desktop/contract.ts';
import { isNewerVersion } from '../../desktop/system/updater/release.ts';
import { withDeadline } from '../../shared/async/deadline.ts';
import type { UpdateRestartResult, UpdateState } from '../../shared/channels/app.ts';
import type { CloseRecoveryChoice } from '../services/window/messageBoxes.ts';
import { type createPendingUpdateStore, validVersion } from './pendingUpdate.ts';
import type { SplashStatus } from './splashStatus.ts';
import { logUpdateWarning as warn } from './updateWarning.ts';

export const FIRST_CHECK_DELAY_MS = 30_000;
export const CHECK_INTERVAL_MS = 60 * 60_000;
export const WAKE_CHECK_SPACING_MS = 5 * 60_000;
export const RESTART_QUIT_WINDOW_MS = 2 * 60_000;
export const LAUNCH_CHECK_WAIT_MS = 5_000;
export const LAUNCH_DOWNLOAD_STALL_MS = 30_000;
export const LAUNCH_DOWNLOAD_LIMIT_MS = 10 * 60_000;
export const MAX_LAUNCH_INSTALLS = 1;
const WAKE_EVENTS = ['resume', 'unlock-screen'] as const;

export interface AutoUpdateParts {
  updater: Updater;
  application: Application;
  power: Power;
  pending: ReturnType<typeof createPendingUpdateStore>;
  getMainWindow: () => AppWindow | null;
  /** Returns true while a shared board has edits that the server has not confirmed. */
  isBusy: () => boolean;
  publish: (state: UpdateState) => void;
  now?: () => number;
}

export interface LaunchOptions {
  onStatus: (status: SplashStatus) => void;
  /** Returns true while a link is waiting, because the link would be lost in a restart. */
  deferInstall: () => boolean;
  checkWaitMs?: number;
  stallMs?: number;
  limitMs?: number;
}

type DownloadNotice = { kind: 'progress'; percent: number } | { kind: 'done' | 'failed' };
export type DesktopAutoUpdate = ReturnType<typeof createDesktopAutoUpdate>;

export function createDesktopAutoUpdate(parts: AutoUpdateParts) {
  const { updater, application, power, pending, now = Date.now } = parts;
  let state: UpdateState = Object.freeze({ status: 'idle', version: null, restarting: false, reminder: 0 });
  let started = false;
  let reading: Promise<boolean> | null = null;
  let lastCheckAt = Number.NEGATIVE_INFINITY;
  let restartTimer: NodeJS.Timeout | undefined;
  const stopping: (() => void)[] = [];
  const downloadListeners = new Set<(notice: DownloadNotice) => void>();

  function change(next: Partial<UpdateState>): void {
    state = Object.freeze({ ...state, ...next });
    parts.publish(state);
  }

  /** Returns true if the feed was read. A waking computer sends several events at once, and they share one check. */
  async function check(): Promise<boolean> {
    if (state.status === 'downloading') return false;
    reading ??= readFeed().finally(() => {
      reading = null;
    });
    return reading;
  }

  /**
   * Replaces a waiting release only with a newer one, and never while the program is closing to install it: the new
   * download would delete the installer, and the program would neither update nor start again.
   */
  async function readFeed(): Promise<boolean> {
    try {
      const release = await updater.check();
      lastCheckAt = now();
      const version = validVersion(release?.version);
      if (!version) {
        pending.clear();
      } else if (state.status !== 'ready' || (!state.restarting && isNewerVersion(version, String(state.version)))) {
        change({ status: 'downloading', version });
        void download(version);
      }
      return true;
    } catch (error) {
      warn('check failed', error);
      return false;
    }
  }

  async function download(version: string): Promise<void> {
    const tell = (notice: DownloadNotice): void => {
      for (const listener of [...downloadListeners]) listener(notice);
    };
    try {
      await updater.download((percent) => tell({ kind: 'progress', percent }));
      pending.remember(version);
      change({ status: 'ready', version });
      tell({ kind: 'done' });
    } catch (error) {
      warn('failed', error);
      change({ status: 'idle', version: null });
      tell({ kind: 'failed' });
    }
  }

  function armRestart(): void {
    clearTimeout(restartTimer);
    restartTimer = setTimeout(disarmRestart, RESTART_QUIT_WINDOW_MS);
    restartTimer.unref();
    if (!state.restarting) change({ restarting: true });
  }

  function disarmRestart(): void {
    clearTimeout(restartTimer);
    updater.cancelInstall();
    if (state.restarting) change({ restarting: false });
  }

  function quitToInstall(): boolean {
    try {
      armRestart();
      application.quit();
      return true;
    } catch (error) {
      disarmRestart();
      warn('install on start failed', error);
      return false;
    }
  }

  function installOnLaunch(version: string): boolean {
    pending.noteLaunchInstall(version);
    // Record the attempt first. Otherwise an installer that always fails would run at every start.
    if (pending.launchInstallsOf(version) < 1) {
      warn('install on start skipped', { code: 'pending_update_not_recorded' });
      return false;
    }
    return quitToInstall();
  }

  return {
    getState: () => state,

    start(): boolean {
      if (started) return false;
      started = true;
      const first = setTimeout(() => {
        void check();
        const repeat = setInterval(check, CHECK_INTERVAL_MS);
        repeat.unref();
        stopping.push(() => clearInterval(repeat));
      }, FIRST_CHECK_DELAY_MS);
      first.unref();
      stopping.push(
        () => clearTimeout(first),
        ...WAKE_EVENTS.map((event) =>
          power.on(event, () => {
            if (now() - lastCheckAt >= WAKE_CHECK_SPACING_MS) void check();
          }),
        ),
        application.on('will-quit', () => {
          if (!state.restarting || (process.exitCode ?? 0) !== 0) return;
          try {
            updater.installAfterExit({ relaunch: true });
          } catch (error) {
            warn('install on restart failed', error);
          }
        }),
      );
      return true;
    },

    stop(): void {
      for (const stop of stopping.splice(0)) stop();
      clearTimeout(restartTimer);
    },

    /** Returns true if the program is quitting to install, so nothing else may start. */
    async updateAtLaunch(options: LaunchOptions): Promise<boolean> {
      const { onStatus, deferInstall, checkWaitMs = LAUNCH_CHECK_WAIT_MS } = options;
      const report = (status: SplashStatus): void => {
        try {
          onStatus(Object.freeze(status));
        } catch {
          // The splash may already be closed; the update does not need it.
        }
      };
      report({ phase: 'checking' });
      const read = await withDeadline(check, { ms: checkWaitMs, code: 'update_check_late' }).catch(() => false);
      const { status, version } = state;
      if (!read || status === 'idle' || !version) return false;
      if (pending.launchInstallsOf(version) >= MAX_LAUNCH_INSTALLS) return false;
      const downloaded = status === 'ready' || (await followDownload(version, report, options));
      if (!downloaded || returnsTrue(deferInstall)) return false;
      report({ phase: 'installing', version });
      return installOnLaunch(version);
    },

    checkNow(): boolean {
      if (!started) return false;
      if (state.status === 'ready') change({ reminder: state.reminder + 1 });
      else void check();
      return true;
    },

    restartNow(): UpdateRestartResult {
      if (state.status !== 'ready') return { ok: false, reason: 'not_ready' };
      const window = parts.getMainWindow();
      if (!window || window.destroyed) return { ok: false, reason: 'unavailable' };
      if (!returnsFalse(parts.isBusy)) return { ok: false, reason: 'busy' };
      armRestart();
      // Close the window as the close button does, so that everything is saved before the program quits.
      setImmediate(() => (window.destroyed ? disarmRestart() : window.close()));
      return { ok: true };
    },

    noteCloseRecoveryChoice(choice: CloseRecoveryChoice | null): void {
      if (!state.restarting) return;
      if (choice === 'retry') armRestart();
      else disarmRestart();
    },

    /**
     * Call this right before a relaunch. An install during this quit would replace the program while it starts again.
     */
    suspendInstallOnQuit: disarmRestart,
  };

  /**
   * The displayed percentage never decreases. If a download stalls or takes too long, it continues in the background.
   */
  function followDownload(
    version: string,
    report: (status: SplashStatus) => void,
    options: LaunchOptions,
  ): Promise<boolean> {
    const { stallMs = LAUNCH_DOWNLOAD_STALL_MS, limitMs = LAUNCH_DOWNLOAD_LIMIT_MS } = options;
    return new Promise((resolve) => {
      let shown = 0;
      let stall: NodeJS.Timeout | undefined;
      const settle = (downloaded: boolean): void => {
        clearTimeout(stall);
        clearTimeout(limit);
        downloadListeners.delete(listen);
        resolve(downloaded);
      };
      const restartStall = (): void => {
        clearTimeout(stall);
        stall = setTimeout(() => settle(false), stallMs);
      };
      const listen = (notice: DownloadNotice): void => {
        if (notice.kind !== 'progress') {
          settle(notice.kind === 'done');
          return;
        }
        shown = Math.max(shown, Math.min(100, Math.floor(notice.percent) || 0));
        report({ phase: 'downloading', version, percent: shown });
        restartStall();
      };
      const limit = setTimeout(() => settle(false), limitMs);
      downloadListeners.add(listen);
      report({ phase: 'downloading', version, percent: 0 });
      restartStall();
      if (state.status !== 'downloading') settle(state.status === 'ready');
    });
  }
}

function returnsTrue(test: () => boolean): boolean {
  try {
    return test() === true;
  } catch {
    return false;
  }
}

/** Returns false if the check throws, which counts as busy. */
function returnsFalse(test: () => boolean): boolean {
  try {
    return test() === false;
  } catch {
    return false;
  }
}
