import { spawn } from 'node:child_process';
import { openSync } from 'node:fs';
import { access, constants, copyFile, mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Updater } from '../../contract.ts';
import type { InstallPlan } from './installer.ts';
import { downloadPackage } from './packageDownload.ts';
import { isNewerVersion, type Release, readSignedRelease } from './release.ts';
import { folderFingerprint, folderIdentity, type Replacement } from './replaceProgram.ts';
import { unpackProgram } from './unpackProgram.ts';
import { updateError } from './updateError.ts';

const FEED_WAIT_MS = 30_000;
/** Share of the download in the displayed progress; the rest is for unpacking. */
const DOWNLOAD_PERCENT = 90;

export interface UpdaterOptions {
  /** The feed's folder, for example "https://releases.example.com/desktop". */
  feed: string | null;
  /** The feed's Ed25519 public key, as PEM or as base64 of its SPKI form. */
  publicKey: string | null;
  version: string;
  /** The folder of the installed program, which an update replaces completely. */
  installFolder: string;
  /** The folder with the instance lock of the program. */
  userDataFolder: string;
  /** Contains packages and the installer's log. */
  cacheFolder: string;
  /** The command that starts the installed program. Its arguments are read when this process ends. */
  launch: { command: string; args: readonly string[] };
  /** Path of the bundled installer script, which is a separate file in a package. */
  installerScript?: string;
  request?: typeof fetch;
  platform?: string;
  /**
   * Windows can't replace a folder while a program in it is running, so the installer runs with a copy of the runtime
   * outside of that folder.
   */
  copyRuntime?: boolean;
}

export interface HostedUpdater extends Updater {
  readonly installsAfterExit: boolean;
}

export function createUpdater({
  feed,
  publicKey,
  version,
  installFolder,
  userDataFolder,
  cacheFolder,
  launch,
  installerScript = fileURLToPath(new URL('./installer.ts', import.meta.url)),
  request = fetch,
  platform = `${process.platform}-${process.arch}`,
  copyRuntime = process.platform === 'win32',
}: UpdaterOptions): HostedUpdater {
  const source = feed && publicKey ? { address: feed.replace(/\/*$/, '/'), key: readPublicKey(publicKey) } : null;
  const beside = (role: string) => join(dirname(installFolder), `.${basename(installFolder)}.${role}`);
  let found: Release | null = null;
  let ready: { replacement: Replacement; runtime: string } | null = null;
  let install: ((exitCode: number) => void) | null = null;

  async function requireWritableFolder() {
    try {
      await access(installFolder, constants.W_OK);
      await rm(beside('update'), { recursive: true, force: true });
      await mkdir(beside('update'));
    } catch (error) {
      throw updateError('update_folder_not_writable', error);
    }
  }

  async function installerRuntime() {
    if (!copyRuntime) return process.execPath;
    const copy = join(cacheFolder, `installer-${basename(process.execPath)}`);
    await copyFile(process.execPath, copy, constants.COPYFILE_FICLONE);
    return copy;
  }

  function cancelInstall() {
    if (install) process.off('exit', install);
    install = null;
  }

  return {
    feed: source ? feed : null,

    async check(signal) {
      found = null;
      if (!source) return null;
      const limits = [AbortSignal.timeout(FEED_WAIT_MS), ...(signal ? [signal] : [])];
      const answer = await request(`${source.address}${platform}.json`, { signal: AbortSignal.any(limits) });
      // The feed may have no release for this kind of computer.
      if (answer.status === 404) return null;
      if (!answer.ok) throw updateError('update_feed_unreachable', `the feed answered ${answer.status}`);
      const release = readSignedRelease(await answer.text(), platform, source.key);
      if (!release) throw updateError('update_feed_untrusted');
      if (release.version.includes('-') || !isNewerVersion(release.version, version)) return null;
      found = release;
      return { version: release.version, size: release.size };
    },

    async download(progress, signal) {
      const release = found;
      if (!source || !release) throw updateError('update_not_ready');
      ready = null;
      await requireWritableFolder();
      const archive = await downloadPackage({
        release,
        url: `${source.address}${release.package}`,
        cacheFolder,
        request,
        onProgress: (bytes) => progress((bytes / release.size) * DOWNLOAD_PERCENT),
        signal,
      });
      const staged = beside('update');
      const onProgress = (share: number) => progress(DOWNLOAD_PERCENT + share * (100 - DOWNLOAD_PERCENT));
      await unpackProgram({ archive, folder: staged, onProgress, signal }).catch(async (error) => {
        // The files are deleted, so that a failed update doesn't keep the disk full.
        await rm(staged, { recursive: true, force: true });
        throw error;
      });
      ready = {
        replacement: {
          installed: installFolder,
          installedIdentity: await folderIdentity(installFolder),
          staged,
          stagedFingerprint: await folderFingerprint(staged),
          previous: beside('previous'),
        },
        runtime: await installerRuntime(),
      };
    },

    installAfterExit({ relaunch }) {
      if (!ready) throw updateError('update_not_ready');
      const { replacement, runtime } = ready;
      const plan: InstallPlan = { ...replacement, userDataFolder, relaunch: relaunch ? launch : null };
      cancelInstall();
      // Installs only after a normal exit: after a crash, the next start may need the program as it is.
      install = (exitCode) => {
        if (exitCode !== 0) return;
        const log = openSync(join(cacheFolder, 'install.log'), 'w');
        spawn(runtime, [installerScript, JSON.stringify(plan)], {
          cwd: cacheFolder,
          detached: true,
          stdio: ['pipe', log, log],
          windowsHide: true,
        });
      };
      process.once('exit', install);
    },

    cancelInstall,
    get installsAfterExit() {
      return install !== null;
    },
  };
}

function readPublicKey(key: string) {
  return key.includes('-----') ? key : `-----BEGIN PUBLIC KEY-----\n${key}\n-----END PUBLIC KEY-----`;
}
