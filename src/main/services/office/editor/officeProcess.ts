/**
 * Each office file is edited in a separate process with its own profile folder. This module defines the paths and
 * environment that both sides and the cleanup use.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import type { Application } from '../../../../desktop/contract.ts';
import { PROJECT_ROOT } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

export const OFFICE_ARG = '--tarvexbrd-office=';

export const OFFICE_KINDS = Object.freeze({
  hwp: /\.(hwp|hwpx)$/i,
  docs: /\.(docx|odt)$/i,
  sheets: /\.(xlsx|xlsm|xls|csv)$/i,
  slides: /\.pptx$/i,
});

export type EditorKind = keyof typeof OFFICE_KINDS;
type App = Pick<Application, 'packaged' | 'resourcesPath' | 'folder'>;

const PROFILE_KEY_LENGTH = 16;

export function officeKindFromArgv(argv: readonly unknown[]): EditorKind | 'invalid' | null {
  const argument = argv.find((value) => typeof value === 'string' && value.startsWith(OFFICE_ARG));
  if (typeof argument !== 'string') return null;
  const kind = argument.slice(OFFICE_ARG.length);
  return isEditorKind(kind) ? kind : 'invalid';
}

export function officeKindForFile(filePath: string): EditorKind | null {
  const kinds = Object.keys(OFFICE_KINDS).filter(isEditorKind);
  return kinds.find((kind) => OFFICE_KINDS[kind].test(filePath)) ?? null;
}

function isEditorKind(kind: string): kind is EditorKind {
  return Object.hasOwn(OFFICE_KINDS, kind);
}

/** Returns the folder with the bundled editors, if there are any. */
export function officeRoot({ packaged, resourcesPath }: Pick<App, 'packaged' | 'resourcesPath'>): string {
  return packaged ? path.join(resourcesPath, 'office') : path.join(PROJECT_ROOT, 'vendor', 'office', 'src');
}

/** Returns the entry module of the editor for this type, or null if it is not bundled. */
export function findEditorBundle(root: string, kind: EditorKind): string | null {
  const entry = path.join(root, 'apps', kind, 'out', 'main', 'index');
  return ['.js', '.mjs', '.cjs'].map((extension) => entry + extension).find(files.existsSync) ?? null;
}

/** Returns the path of the program with which the spreadsheet editor reads its files. */
export function sheetsSidecarPath(app: Pick<App, 'packaged' | 'resourcesPath'>, env = process.env): string {
  const program = process.platform === 'win32' ? 'xlsx-sidecar.exe' : 'xlsx-sidecar';
  const own = path.join(officeRoot(app), 'native', program);
  return app.packaged ? own : env.TARVEXBRD_OFFICE_SIDECAR || own;
}

export function officeProfileBase({ packaged, folder }: Pick<App, 'packaged' | 'folder'>): string {
  return path.join(folder('appData'), packaged ? 'Tarvexbrd Office' : 'Tarvexbrd Office-Dev');
}

/** Paths that differ only in upper and lower case share one profile, and therefore its lock. */
export function officeUserDataDir(app: Pick<App, 'packaged' | 'folder'>, kind: EditorKind, filePath?: string): string {
  const subject = filePath ? path.resolve(filePath).toLowerCase() : '(new)';
  const key = createHash('sha256').update(subject).digest('hex').slice(0, PROFILE_KEY_LENGTH);
  return path.join(officeProfileBase(app), `${kind}-${key}`);
}
