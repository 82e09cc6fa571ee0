/**
 * Each office file is edited in a process of its own, with a profile folder of its own. Both ends of that arrangement, and
 * everything that shares its folders, take their paths and environment from here.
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

/** Holds the editors that come with the program, if any. */
export function officeRoot({ packaged, resourcesPath }: Pick<App, 'packaged' | 'resourcesPath'>): string {
  return packaged ? path.join(resourcesPath, 'office') : path.join(PROJECT_ROOT, 'vendor', 'office', 'src');
}

/** The entry module of the editor for this kind, or null if the program comes without it. */
export function findEditorBundle(root: string, kind: EditorKind): string | null {
  const entry = path.join(root, 'apps', kind, 'out', 'main', 'index');
  return ['.js', '.mjs', '.cjs'].map((extension) => entry + extension).find(files.existsSync) ?? null;
}

/** The program that an editor for spreadsheets reads its files with. */
export function sheetsSidecarPath(app: Pick<App, 'packaged' | 'resourcesPath'>, env = process.env): string {
  const program = process.platform === 'win32' ? 'xlsx-sidecar.exe' : 'xlsx-sidecar';
  const own = path.join(officeRoot(app), 'native', program);
  return app.packaged ? own : env.TARVEXBRD_OFFICE_SIDECAR || own;
}

export function officeProfileBase({ packaged, folder }: Pick<App, 'packaged' | 'folder'>): string {
  return path.join(folder('appData'), packaged ? 'Tarvexbrd Office' : 'Tarvexbrd Office-Dev');
}

/** Two spellings of one path that differ in letter case share a profile, and so its lock. */
export function officeUserDataDir(app: Pick<App, 'packaged' | 'folder'>, kind: EditorKind, filePath?: string): string {
  const subject = filePath ? path.resolve(filePath).toLowerCase() : '(new)';
  const key = createHash('sha256').update(subject).digest('hex').slice(0, PROFILE_KEY_LENGTH);
  return path.join(officeProfileBase(app), `${kind}-${key}`);
}
