/** Determines which development profile this start uses, if any. */
type Env = Record<string, string | undefined>;

export interface LaunchInput {
  argv: readonly string[];
  /** True if the development launcher started the program from the source tree. */
  defaultApp: boolean;
  env: Env;
}

export const DEV_PROFILE_ARG_NAME = '--tarvexbrd-dev-profile';
export const DEV_PROFILE_ARG_PREFIX = `${DEV_PROFILE_ARG_NAME}=`;
/** Selects the primary folder and overrides the environment. */
export const DEV_PRIMARY_PROFILE_SENTINEL = '__tarvexbrd_primary__';

/**
 * Allows no separators and no "..", so that a profile's folder is always directly inside the application-data folder.
 */
const SUFFIX = /^(?!.*\.$)[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;

/** Returns the profile suffix, or "". An installed program reads only the environment. */
export function resolveDevProfileSuffix({ argv, defaultApp, env }: LaunchInput): string {
  if (!defaultApp) return getDevUserDataSuffix(env);
  const chosen = getDevProfileArg(argv);
  if (chosen === DEV_PRIMARY_PROFILE_SENTINEL) return '';
  const configured = getDevUserDataSuffix(env);
  if (chosen && configured && chosen !== configured) throw fault('argument and environment must match');
  return chosen || configured;
}

/** Returns the argument that makes a later start use the same profile, whatever its environment contains. */
export function devProfileArgument(suffix: string): string {
  return `${DEV_PROFILE_ARG_PREFIX}${validSuffix(suffix) || DEV_PRIMARY_PROFILE_SENTINEL}`;
}

export function getDevUserDataSuffix(env: Env): string {
  return validSuffix(env.VR_DEV_USERDATA_SUFFIX ?? '');
}

export function getDevProfileArg(argv: readonly string[]): string {
  const given = argv.filter((word) => word === DEV_PROFILE_ARG_NAME || word.startsWith(DEV_PROFILE_ARG_PREFIX));
  if (given.length > 1) throw fault('argument must appear at most once');
  const [argument] = given;
  if (argument === undefined) return '';
  const value = argument.slice(DEV_PROFILE_ARG_PREFIX.length);
  if (!value) throw fault('argument requires a suffix');
  return value === DEV_PRIMARY_PROFILE_SENTINEL ? value : validSuffix(value);
}

function validSuffix(value: string): string {
  const suffix = value.trim();
  if (suffix && !SUFFIX.test(suffix)) {
    throw new Error(
      '[appIdentity] VR_DEV_USERDATA_SUFFIX must be 1-64 ASCII letters, numbers, dots, underscores, or hyphens, and cannot end with a dot',
    );
  }
  return suffix;
}

function fault(text: string): Error {
  return new Error(`[appIdentity] tarvexbrd dev profile ${text}`);
}
