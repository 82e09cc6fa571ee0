/** The paths of the program's data and of its own resources. */
import fs from 'node:fs';
import path from 'node:path';
import type { Application } from '../../desktop/contract.ts';

type Place = Pick<Application, 'userDataFolder' | 'packaged' | 'platform'>;

let place: Place | null = null;

/** Must be called before any path is requested. */
export function bindAppPaths(application: Place): void {
  place = application;
}

/** Paths are computed at each call, because the user-data folder can change. Nothing is created here. */
export const PATHS = Object.freeze({
  USER_DATA_DIR: () => userData(),
  ASSET_DIR: () => userData('assets', 'images'),
  MODEL_DIR: () => userData('models'),
  DB_DIR: () => userData('tarvexboard'),
  DB_PATH: () => userData('tarvexboard', 'tarvex.db'),
  DRAWING_DIR: () => userData('drawing-projects'),
  HISTORY_DIR: () => userData('tarvexboard', 'history'),
  LIBRARY_DIR: () => userData('library'),
  LIBRARY_ASSETS: () => userData('library', 'assets'),
  LIBRARY_THUMBS: () => userData('library', 'thumbnails'),
  LIBRARY_DB_OLD: () => userData('library', 'library.db'),
  /** Unfinished uploads to file libraries, the preview images of their photos, and the files that are being viewed. */
  FILE_TRANSFER_DIR: () => userData('file-library-transfers'),
  FILE_PREVIEW_DIR: () => userData('file-library-previews'),
  FILE_VIEW_DIR: () => userData('file-library-views'),
  /** Copies of documents that were dropped on boards and are not uploaded yet. */
  DOCUMENT_COPIES_DIR: () => userData('document-uploads'),
  /** Working copies of office files that are open in other programs. */
  OFFICE_EDIT_DIR: () => userData('office-edit'),
  /** Working copies of open image documents. */
  IMAGE_EDITOR_DRAFT_DIR: () => userData('image-editor-drafts'),
  /** Records of files that are currently being written to other folders. */
  UNFINISHED_FILES_DIR: () => userData('unfinished-files'),
  TEMP_DIR: () => userData('temp'),
  LOG_DIR: () => userData('logs'),
  PLUGIN_PATH: () => resource('public', 'tarvexboard_bridge.rbz'),
  THIRD_PARTY_NOTICES: () => resource('dist', 'THIRD_PARTY_NOTICES.txt'),
  /** The page that shows exported and published tours. The build puts it beside the bundled program. */
  TOUR_VIEWER_DIR: () => path.join(import.meta.dirname, '..', 'dist-vr-viewer'),
  /** Null on systems where windows use the program's own icon anyway. */
  APP_WINDOW_ICON: () => {
    const { packaged, platform } = bound();
    if (packaged || platform === 'darwin') return null;
    return resource('build', platform === 'win32' ? 'app-icon.ico' : 'app-icon.png');
  },
});

/** The folder that contains "public" and "build", both for the bundled program and for the source code. */
export const PROJECT_ROOT = findProjectRoot(import.meta.dirname);

function findProjectRoot(folder: string): string {
  const parent = path.dirname(folder);
  return fs.existsSync(path.join(folder, 'package.json')) || parent === folder ? folder : findProjectRoot(parent);
}

function resource(...names: string[]): string {
  return path.join(PROJECT_ROOT, ...names);
}

function userData(...names: string[]): string {
  const folder = bound().userDataFolder;
  if (!folder) throw new Error('[appPaths] the user-data folder is not settled yet');
  return path.join(folder, ...names);
}

function bound(): Place {
  if (!place) throw new Error('[appPaths] asked before the application identity was settled');
  return place;
}
