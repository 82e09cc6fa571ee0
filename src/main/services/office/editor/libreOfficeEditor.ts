/** Edits a file in the installed LibreOffice, with a separate process and profile for each file. */
import type { ChildProcess } from 'node:child_process';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  findLibreOffice,
  type LibreOfficeSetting,
  writeLibreOfficeProfile,
} from '../../file/presentations/libreOffice.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { EditorKind } from './officeProcess.ts';

/**
 * These modules can be installed separately. Hangul files are missing because LibreOffice can't read the current
 * format.
 */
const MODULES: Partial<Record<EditorKind, string>> = { docs: 'swriter', sheets: 'scalc', slides: 'simpress' };
const LOOK_MS = 500;
const START_LIMIT_MS = 30_000;
/** The document counts as closed after this many checks without a lock file, because a save may replace the file. */
const LOOKS_WITHOUT_LOCK = 4;
const OWNER_CAN_WRITE = 0o200;

const COMMON = '/org.openoffice.Office.Common';
const SETTINGS: readonly LibreOfficeSetting[] = [
  // Autocomplete also completes numbers, unlike Excel: the quantity 2 would become the date 2026-12-30 above it.
  ['/org.openoffice.Office.Calc/Input', 'AutoInput', 'false'],
  // Files are saved in their own format without questions.
  [`${COMMON}/Save/Document`, 'WarnAlienFormat', 'false'],
  [`${COMMON}/Misc`, 'ShowTipOfTheDay', 'false'],
  [`${COMMON}/Misc`, 'FirstRun', 'false'],
  ['/org.openoffice.Setup/Product', 'ooSetupLastVersion', '99.9'],
];

export async function findLibreOfficeFor(kind: EditorKind): Promise<string | null> {
  const module = MODULES[kind];
  const program = module && (await findLibreOffice());
  if (!program) return null;
  // On macOS, all modules are in one program.
  if (process.platform === 'darwin') return program;
  const folder = path.dirname(await files.realpath(program));
  const names = process.platform === 'win32' ? [`${module}.exe`] : [module];
  return names.some((name) => files.existsSync(path.join(folder, name))) ? program : null;
}

/** Creates the profile and returns the arguments that open the file. */
export async function prepareLibreOffice(profile: string, filePath: string): Promise<string[]> {
  if (!(await files.exists(settingsFileOf(profile)))) await writeLibreOfficeProfile(profile, settingsOf(profile));
  // Don't add `--norestore`: after a crash, LibreOffice would not offer the text that was never saved.
  const quietly = ['--nologo', '--nofirststartwizard'];
  // For the Linux user root, write protection has no effect.
  const isWritable = ((await files.stat(filePath)).mode & OWNER_CAN_WRITE) !== 0;
  const view = isWritable ? [] : ['--view'];
  return [`-env:UserInstallation=${files.toFileUrl(profile)}`, ...quietly, ...view, filePath];
}

const settingsFileOf = (profile: string) => path.join(profile, 'user', 'registrymodifications.xcu');

function settingsOf(profile: string): LibreOfficeSetting[] {
  // The cleanup of profiles keeps everything that it finds in such a folder.
  const recovery = files.toFileUrl(path.join(profile, 'recovery-autosave'));
  const backup = "/org.openoffice.Office.Paths/Paths/org.openoffice.Office.Paths:NamedPath['Backup']";
  return [...SETTINGS, [backup, 'WritePath', recovery]];
}

/**
 * Waits until the document is open. `exited` resolves when the user has closed it: LibreOffice itself may keep running
 * with its start window, but it removes its lock file.
 */
export async function followLibreOffice(
  child: Pick<ChildProcess, 'once'>,
  filePath: string,
  profile: string,
): Promise<{ exited: Promise<void> }> {
  const lock = path.join(path.dirname(filePath), `.~lock.${path.basename(filePath)}#`);
  let hasEnded = false;
  const ended = new Promise<void>((resolve) => {
    const end = () => {
      hasEnded = true;
      resolve();
    };
    child.once('exit', end);
    child.once('error', end);
  });
  const deadline = Date.now() + START_LIMIT_MS;
  // The user may have to enter a password before the document opens.
  while (!(await isDocumentOpen(lock, profile)) && Date.now() < deadline) {
    await Promise.race([wait(LOOK_MS), ended]);
    if (hasEnded) throw codedError('office_editor_failed');
  }
  return {
    exited: Promise.race([
      ended,
      untilClosed(
        () => isDocumentOpen(lock, profile),
        () => hasEnded,
      ),
    ]),
  };
}

/**
 * There is no lock file for write-protected documents, nor after a crash, until the user has answered whether to recover
 * the document. If it counted as closed, its copy would be deleted, and LibreOffice could not open it again.
 */
export async function isDocumentOpen(lock: string, profile: string): Promise<boolean> {
  return (await files.exists(lock)) || (await isListedForRecovery(path.dirname(lock), profile));
}

/**
 * LibreOffice keeps a list of its open documents in the settings, also of those without unsaved text. The user may have
 * closed this document and opened another one, so look for the folder of this one.
 */
async function isListedForRecovery(folder: string, profile: string): Promise<boolean> {
  const settings = await files.readFile(settingsFileOf(profile), 'utf8').catch(() => '');
  const open = settings.split('\n').filter((line) => /oor:name="recovery_item_\d+" oor:op="replace"/.test(line));
  return open.some((line) => line.includes(`/${path.basename(folder)}/`));
}

/**
 * Returns the paths of copies with unsaved text. LibreOffice deletes them when the document is saved or closed. With the
 * option "Always create backup copy", the folder also contains `.bak` files, which are never deleted.
 */
export async function listRecoveryCopies(profile: string): Promise<string[]> {
  const folder = path.join(profile, 'user', 'backup');
  const names = await files.readDir(folder).catch(() => []);
  return names.filter((name) => !/\.bak$/i.test(name)).map((name) => path.join(folder, name));
}

/** Returns the copy with the unsaved text of this document. Others can be open in the same window. */
export async function findRecoveryCopy(profile: string, filePath: string): Promise<string | undefined> {
  const copies = await listRecoveryCopies(profile);
  return copies.find((copy) => path.basename(copy).startsWith(`${path.basename(filePath)}_`));
}

async function untilClosed(isDocumentOpen: () => Promise<boolean>, hasEnded: () => boolean): Promise<void> {
  let missing = 0;
  for (let wasOpen = false; !hasEnded() && missing < LOOKS_WITHOUT_LOCK; await wait(LOOK_MS)) {
    const isOpen = await isDocumentOpen();
    wasOpen ||= isOpen;
    missing = wasOpen && !isOpen ? missing + 1 : 0;
  }
}
