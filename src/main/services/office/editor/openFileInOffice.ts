/** Opens a file of this computer in the best available editor, each in a separate process. */
import { type ChildProcess, spawn as spawnProcess } from 'node:child_process';
import path from 'node:path';
import type { Application, AppWindow, Shell } from '../../../../desktop/contract.ts';
import { pause } from '../../../../shared/async/pause.ts';
import type { OfficeEditing } from '../../../../shared/channels/officeFiles.ts';
import { libreOfficeEnvironment } from '../../file/presentations/libreOffice.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { officeChildEnv } from '../officeChildEnv.ts';
import { noteEditor } from '../workingCopies.ts';
import { type BoardEmbed, createBoardEmbed, ownerArg, type WindowCalls } from './boardEmbed.ts';
import { findLibreOfficeFor, findRecoveryCopy, followLibreOffice, prepareLibreOffice } from './libreOfficeEditor.ts';
import {
  type EditorKind,
  findEditorBundle,
  OFFICE_ARG,
  officeKindForFile,
  officeRoot,
  officeUserDataDir,
} from './officeProcess.ts';

const RESTART_DELAY_MS = 5_000;
const LONGEST_RESTART_DELAY_MS = 60_000;

export interface OpenFileOptions {
  app: Pick<Application, 'packaged' | 'resourcesPath' | 'folder'>;
  shell: Pick<Shell, 'openPath'>;
  filePath: string;
  /** The board window over which the editor is placed. This needs `windowCalls` that support the operating system. */
  owner?: AppWindow | null;
  windowCalls?: WindowCalls | null;
  spawn?: typeof spawnProcess;
  root?: string;
  findLibreOffice?: typeof findLibreOfficeFor;
}

export type OpenedEditor =
  | { ok: false; error: string }
  | {
      ok: true;
      kind: EditorKind;
      editing: OfficeEditing;
      /** Resolves when the editor has closed. If the program can't detect that, calling `finish` resolves it. */
      exited: Promise<void>;
      finish: () => void;
      /** Null for programs that manage their own profile. */
      profileDir: string | null;
      embed: BoardEmbed | null;
    };

export async function openFileInOffice(options: OpenFileOptions): Promise<OpenedEditor> {
  const { app, shell, filePath, spawn = spawnProcess, root = officeRoot(app) } = options;
  const kind = officeKindForFile(filePath);
  if (!kind) return { ok: false, error: 'office_unsupported_file' };
  if (!path.isAbsolute(filePath) || !(await files.exists(filePath))) return { ok: false, error: 'office_file_missing' };
  const profileDir = officeUserDataDir(app, kind, filePath);
  if (findEditorBundle(root, kind)) return openBundle({ ...options, spawn }, kind, profileDir);

  const libreOffice = await (options.findLibreOffice ?? findLibreOfficeFor)(kind);
  if (libreOffice) {
    const args = await prepareLibreOffice(profileDir, filePath);
    const env = await libreOfficeEnvironment();
    const run = async () => {
      const child = start(spawn, libreOffice, args, { env });
      // Listen to the process before anything else: if it fails at once, nobody would notice its exit.
      const [followed] = await Promise.all([
        followLibreOffice(child, filePath, profileDir),
        noteEditor(filePath, child.pid),
      ]);
      return followed;
    };
    const exited = restartIfKilled(await run(), () => findRecoveryCopy(profileDir, filePath), run);
    return { ok: true, kind, editing: 'editor', exited, finish: () => {}, profileDir, embed: null };
  }

  const failure = await shell.openPath(filePath);
  if (failure) return { ok: false, error: 'office_not_built' };
  const { promise: exited, resolve: finish } = Promise.withResolvers<void>();
  return { ok: true, kind, editing: 'button', exited, finish, profileDir: null, embed: null };
}

/**
 * LibreOffice restarts itself after a crash, but not if it was killed, for example because the memory was full. It only
 * offers the unsaved text when it starts again with the same profile.
 */
async function restartIfKilled(
  { exited }: { exited: Promise<void> },
  findUnsavedText: () => Promise<string | undefined>,
  run: () => Promise<{ exited: Promise<void> }>,
): Promise<void> {
  await exited;
  for (let restarts = 0; await findUnsavedText(); restarts += 1) {
    // Some documents make LibreOffice crash each time. The text is kept, and offered after the next start of the program.
    await pause(Math.min(restarts * RESTART_DELAY_MS, LONGEST_RESTART_DELAY_MS));
    // If LibreOffice can't be started, try again. An error would delete the document and its unsaved text.
    await run().then(
      ({ exited: closed }) => closed,
      () => {},
    );
  }
}

/** Starts the program's own executable again as the host of an editor. */
async function openBundle(
  { filePath, owner, windowCalls, spawn }: OpenFileOptions & { spawn: typeof spawnProcess },
  kind: EditorKind,
  profileDir: string,
): Promise<OpenedEditor> {
  const found = owner && !owner.destroyed ? await windowCalls?.windowHandle(owner) : null;
  // The board may have been closed meanwhile.
  const handle = owner?.destroyed ? null : (found ?? null);
  const [, program = ''] = process.argv;
  const args = [...process.execArgv, program, `${OFFICE_ARG}${kind}`, ...(handle ? [ownerArg(handle)] : []), filePath];
  const child = start(spawn, process.execPath, args, { pipe: handle !== null });
  const exited = new Promise<void>((resolve) => {
    child.once('exit', () => resolve());
    child.once('error', () => resolve());
  });
  const embed = owner && handle && windowCalls ? createBoardEmbed({ child, ownerWindow: owner, windowCalls }) : null;
  return { ok: true, kind, editing: 'editor', exited, finish: () => {}, profileDir, embed };
}

/** The editor keeps running when this program quits, because the user may have unsaved text. */
function start(
  spawn: typeof spawnProcess,
  program: string,
  args: string[],
  { pipe = false, env = officeChildEnv() }: { pipe?: boolean; env?: NodeJS.ProcessEnv } = {},
): ChildProcess {
  const child = spawn(program, args, {
    env,
    detached: true,
    stdio: pipe ? ['ignore', 'ignore', 'ignore', 'ipc'] : 'ignore',
  });
  child.unref();
  return child;
}
