import { existsSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Shell } from '../contract.ts';
import { launchProgram, runProgram } from './program.ts';

export interface ExternalTarget {
  kind: 'address' | 'path' | 'folder';
  target: string;
}

/** Opens something with the system's default program. Returns an error text, or an empty string on success. */
export type SystemOpener = (thing: ExternalTarget) => Promise<string>;

const OPENED_SCHEMES = ['http:', 'https:', 'mailto:'];

export interface ShellOptions {
  open?: SystemOpener;
  /** Opens a web address if the system could not. Returns an error text, like `SystemOpener`. */
  browse?: ((address: string) => Promise<string>) | null;
  /** Returns the address to open instead of the given one. */
  prepareAddress?: ((address: string) => Promise<string>) | undefined;
}

export function createShell({
  open = systemOpener(process.platform),
  browse = null,
  prepareAddress = async (address) => address,
}: ShellOptions = {}): Shell {
  return {
    async openExternal(url) {
      const address = URL.parse(url);
      if (!address || !OPENED_SCHEMES.includes(address.protocol)) throw shellError('external_address_refused');
      const target = await prepareAddress(address.href);
      let failure = await open({ kind: 'address', target });
      if (failure && browse && address.protocol !== 'mailto:') failure = await browse(target);
      if (failure) throw shellError('external_open_failed', failure);
    },
    async openPath(path) {
      const target = resolve(path);
      return existsSync(target) ? open({ kind: 'path', target }) : `${target} does not exist`;
    },
    showInFolder(path) {
      void open({ kind: 'folder', target: resolve(path) }).then((failure) => {
        if (failure) console.warn('[shell] The folder could not be shown:', failure);
      });
    },
  };
}

/** The shell for test runs: it makes all the usual checks, but records each item instead of opening it. */
export function createRecordingShell(
  options: Pick<ShellOptions, 'prepareAddress'> = {},
): Shell & { readonly opened: readonly ExternalTarget[] } {
  const opened: ExternalTarget[] = [];
  const open: SystemOpener = async (thing) => {
    opened.push(thing);
    return '';
  };
  return { ...createShell({ ...options, open }), opened };
}

function systemOpener(platform: NodeJS.Platform): SystemOpener {
  const openers: Partial<Record<NodeJS.Platform, SystemOpener>> = { win32: openOnWindows, darwin: openOnMac };
  return openers[platform] ?? openOnLinux;
}

const openOnLinux: SystemOpener = ({ kind, target }) =>
  kind === 'folder' ? selectInFileManager(target) : launchProgram('xdg-open', [target]);

async function selectInFileManager(path: string): Promise<string> {
  // The tool splits its list of files at commas.
  const file = pathToFileURL(path).href.replaceAll(',', '%2C');
  const shown = await runProgram('dbus-send', [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:${file}`,
    'string:',
  ]);
  return shown?.exitCode === 0 ? '' : launchProgram('xdg-open', [dirname(path)]);
}

const openOnMac: SystemOpener = ({ kind, target }) =>
  launchProgram('open', kind === 'folder' ? ['-R', target] : [target]);

/** The target is passed as data, so that no part of it can run as a command. */
const WINDOWS_OPEN_SCRIPT = `
$start = New-Object Diagnostics.ProcessStartInfo $env:OPEN_TARGET
$start.UseShellExecute = $true
try { [void][Diagnostics.Process]::Start($start) } catch { exit 1 }`;

const openOnWindows: SystemOpener = async ({ kind, target }) => {
  if (kind !== 'folder') {
    return launchProgram('powershell.exe', ['-NoProfile', '-Command', WINDOWS_OPEN_SCRIPT], { OPEN_TARGET: target });
  }
  // Explorer's exit code is useless: it is 1 even if the folder opened.
  const shown = await runProgram('explorer.exe', ['/select,', target]);
  return shown ? '' : 'explorer.exe is missing';
};

function shellError(code: string, cause?: string) {
  return Object.assign(new Error(code, { cause }), { code });
}
