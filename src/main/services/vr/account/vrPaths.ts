/** The paths of an account's tours and their files. An id is validated before it becomes a folder name. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { stringOf } from '../../../../shared/vr/values.ts';
import { requireVrAccountContext } from './vrAccountScope.ts';
import { accountRootOf } from './vrPathBoundary.ts';
import { vrScopedLocalFileStorageService as files } from './vrScopedLocalFileStorageService.ts';

const PROJECT_ID = /^vr_project_[\w-]*$/;
const ASSET_ID = /^vr_asset_[\w-]*$/;

export const vrRootDir = (): string => accountRootOf(requireVrAccountContext());
export const vrProjectRoot = (): string => files.join(vrRootDir(), 'vr-projects');
export const vrAssetRoot = (): string => files.join(vrRootDir(), 'vr-assets');
export const vrProjectDir = (projectId: unknown): string => files.join(vrProjectRoot(), assertProjectId(projectId));
export const vrConfigPath = (projectId: unknown): string => files.join(vrProjectDir(projectId), 'config.json');
export const vrAssetDir = (assetId: unknown): string => files.join(vrAssetRoot(), assertAssetId(assetId));

/** Returns the path of an asset's only file. */
export function vrAssetOriginalWithExtension(assetId: unknown, extension: string): string {
  const cleaned = extension.toLowerCase().replace(/[^a-z0-9]/g, '');
  return files.join(vrAssetDir(assetId), `original.${cleaned || 'bin'}`);
}

export function assertProjectId(value: unknown): string {
  return requireId(value, 'project', PROJECT_ID);
}

export function assertAssetId(value: unknown): string {
  return requireId(value, 'asset', ASSET_ID);
}

export function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && PROJECT_ID.test(value);
}

export function isAssetId(value: unknown): value is string {
  return typeof value === 'string' && ASSET_ID.test(value);
}

function requireId(value: unknown, label: string, pattern: RegExp): string {
  const id = stringOf(value).trim();
  if (!id) throw codedError(`${label}_id_required`);
  if (!pattern.test(id)) throw codedError(`${label}_id_invalid`);
  return id;
}
