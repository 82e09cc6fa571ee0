import { spawn } from 'node:child_process';
import type { Application, ApplicationEvents, AppWindow } from '../contract.ts';
import { createEvents, isPrevented } from '../events.ts';
import { type CommandLine, takeInstanceLock } from './instanceLock.ts';
import { systemFolder, systemLocale } from './systemFolders.ts';

export interface ApplicationParts {
  version: string;
  packaged: boolean;
  developmentLaunch: boolean;
  resourcesPath: string;
  argv: readonly string[];
  windows: () => AppWindow[];
  registerProtocol: Application['registerProtocol'];
  /** Starts everything that windows need. */
  start(userDataFolder: string): Promise<void>;
  /** Stops everything that `start` started. */
  stop(): Promise<void>;
  /** Returns true if an update will be installed after this process has ended, and will start the program again. */
  restartsAfterUpdate?(): boolean;
}

export interface HostedApplication extends Application {
  /** The arguments for the start after an update: those of a start that came too late for this process. */
  readonly argumentsAfterUpdate: readonly string[];
  lastWindowClosed(): void;
  browserCrashed(): void;
}

export function createApplication(parts: ApplicationParts): HostedApplication {
  const events = createEvents<ApplicationEvents>();
  const secondStarts: Parameters<ApplicationEvents['second-instance']>[] = [];
  let locale = systemLocale();
  let name = 'tarvexbrd';
  let userDataFolder: string | null = null;
  let started = false;
  let quitting = false;
  /** After the last window has closed, this process can't open another one, although it may still be saving. */
  let ending = false;
  let argumentsAfterUpdate: readonly string[] = [];

  function dataFolder(): string {
    if (userDataFolder) return userDataFolder;
    throw new Error('The user-data folder must be set first.');
  }

  /**
   * A second start may be reported before the program has added its 'second-instance' listener, so it is kept until
   * then.
   */
  function emitSecondInstances() {
    if (!events.hasListener('second-instance')) return;
    for (const start of secondStarts.splice(0)) events.emit('second-instance', ...start);
  }

  /** Returns false if this process can't handle the second start anymore. */
  function acceptSecondStart({ argv, workingFolder }: CommandLine): boolean {
    if (!ending) {
      secondStarts.push([[...argv], workingFolder]);
      emitSecondInstances();
      return true;
    }
    // The second start must not run while its files are being replaced.
    const isUpdating = parts.restartsAfterUpdate?.() === true;
    if (isUpdating) argumentsAfterUpdate = argv.slice(2);
    return isUpdating;
  }

  function quit() {
    if (quitting || isPrevented((request) => events.emit('before-quit', request))) return;
    quitting = true;
    for (const window of parts.windows()) {
      window.close();
      if (window.destroyed) continue;
      // The window may still close later. As the last window, it then ends the program.
      quitting = false;
      return;
    }
    ending = true;
    events.emit('will-quit');
    void parts.stop().finally(() => process.exit());
  }

  return {
    version: parts.version,
    packaged: parts.packaged,
    developmentLaunch: parts.developmentLaunch,
    platform: process.platform,
    argv: parts.argv,
    resourcesPath: parts.resourcesPath,
    get locale() {
      return locale;
    },
    setLocale(next) {
      locale = next;
    },
    get name() {
      return name;
    },
    get userDataFolder() {
      return userDataFolder;
    },
    get argumentsAfterUpdate() {
      return argumentsAfterUpdate;
    },
    get started() {
      return started;
    },
    setName(next) {
      name = next;
    },
    folder: (folder) => systemFolder(folder),
    setUserDataFolder(path) {
      userDataFolder = path;
    },
    takeInstanceLock: () =>
      takeInstanceLock(dataFolder(), { argv: parts.argv, workingFolder: process.cwd() }, acceptSecondStart),
    async start() {
      await parts.start(dataFolder());
      started = true;
      for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, quit);
    },
    registerProtocol: parts.registerProtocol,
    quit,
    exit: (code) => process.exit(code),
    relaunch({ args } = {}) {
      const [program = '', ...usual] = process.argv.slice(1);
      process.once('exit', () => {
        const again = [...process.execArgv, program, ...(args ?? usual)];
        spawn(process.execPath, again, { detached: true, stdio: 'ignore' }).unref();
      });
    },
    on(event, listener) {
      const off = events.on(event, listener);
      if (event === 'second-instance') queueMicrotask(emitSecondInstances);
      return off;
    },
    once: events.once,
    lastWindowClosed() {
      ending = true;
      if (!quitting) events.emit('window-all-closed');
    },
    browserCrashed: () => events.emit('browser-crashed'),
  };
}
