/** Sets the program's name and its user-data folder. Runs before anything else reads either of them. */
import { protectFolder } from '../../desktop/application/privateFolder.ts';
import type { Application } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { bindAppPaths } from '../utils/appPaths.ts';
import { type LaunchInput, resolveDevProfileSuffix } from './devProfile.ts';
import {
  APP_DISPLAY_NAME,
  APP_USER_DATA_DIR,
  type AppIdentityPaths,
  assertManagedPath,
  type MigrationOutcome,
  migrateUserData,
  pathKind,
  resolveAppIdentityPaths,
} from './userDataMigration.ts';

export interface AppIdentity extends AppIdentityPaths {
  appName: string;
  /** The user-data folder that this run uses. */
  userDataPath: string;
  migration:
    | MigrationOutcome
    | { status: 'dev_user_data_override'; reason: string }
    | { status: 'migration_failed_fallback_legacy'; error: string };
  /** Set only in a development profile. */
  devUserDataSuffix?: string;
}

/** Throws only for an invalid development profile. If the migration fails, the program uses a folder that works. */
export function configureAppIdentity(app: Application, options: Partial<LaunchInput> = {}): AppIdentity {
  const { argv = app.argv, defaultApp = app.developmentLaunch, env = process.env } = options;
  const paths = resolveAppIdentityPaths(app.folder('appData'));
  app.setName(APP_DISPLAY_NAME);
  const suffix = resolveDevProfileSuffix({ argv, defaultApp, env });
  const chosen = suffix ? openDevProfile(paths, suffix) : chooseUserDataFolder(paths);
  protectUserData(chosen.userDataPath);
  app.setUserDataFolder(chosen.userDataPath);
  bindAppPaths(app);
  const identity: AppIdentity = { ...paths, appName: APP_DISPLAY_NAME, ...chosen };
  logIdentity(identity);
  return identity;
}

/** Many systems let other users enter home folders. Earlier versions created this folder readable for everybody. */
function protectUserData(folder: string): void {
  try {
    protectFolder(folder);
  } catch (error) {
    // Some file systems have no permissions. If nothing can be written at all, the start fails later with the reason.
    console.warn('[appIdentity] other users may be able to read the user data:', messageOf(error));
  }
}

type Choice = Pick<AppIdentity, 'userDataPath' | 'migration' | 'devUserDataSuffix'>;

function openDevProfile({ appDataPath }: AppIdentityPaths, suffix: string): Choice {
  const userDataPath = files.join(appDataPath, `${APP_USER_DATA_DIR}-${suffix}`);
  assertManagedPath(appDataPath, userDataPath, 'devUserDataPath');
  files.ensureDirSync(userDataPath);
  const migration = { status: 'dev_user_data_override', reason: 'VR_DEV_USERDATA_SUFFIX set' } as const;
  return { userDataPath, migration, devUserDataSuffix: suffix };
}

function chooseUserDataFolder(paths: AppIdentityPaths): Choice {
  const { legacyUserDataPath, targetUserDataPath } = paths;
  try {
    return { userDataPath: targetUserDataPath, migration: migrateUserData(paths) };
  } catch (cause) {
    const error = cause instanceof Error ? cause.message : String(cause);
    const userDataPath = fallbackFolder(paths);
    console.error('[appIdentity] userData migration failed:', {
      error,
      legacyUserDataPath,
      targetUserDataPath,
      selectedUserDataPath: userDataPath,
    });
    return { userDataPath, migration: { status: 'migration_failed_fallback_legacy', error } };
  }
}

/**
 * Returns the folder that holds the user's data after a failed migration. Without an older folder, that is the current
 * one.
 */
function fallbackFolder({ legacyUserDataPath, targetUserDataPath }: AppIdentityPaths): string {
  const legacy = pathKind(legacyUserDataPath);
  if (legacy === 'folder') return legacyUserDataPath;
  const targetBlocked = pathKind(targetUserDataPath) === 'other';
  return targetBlocked && legacy === 'missing' ? legacyUserDataPath : targetUserDataPath;
}

function logIdentity({ migration, ...identity }: AppIdentity): void {
  const summary = 'summary' in migration ? migration.summary : null;
  console.info('[appIdentity] configured:', {
    appName: identity.appName,
    userDataPath: identity.userDataPath,
    legacyUserDataPath: identity.legacyUserDataPath,
    targetUserDataPath: identity.targetUserDataPath,
    migrationStatus: migration.status,
    migrationReason: 'reason' in migration ? migration.reason : null,
    copiedFiles: summary?.files ?? null,
    copiedDirectories: summary?.directories ?? null,
    skippedEntries: summary?.skipped ?? [],
    ...(identity.devUserDataSuffix && { devUserDataSuffix: identity.devUserDataSuffix }),
  });
}
