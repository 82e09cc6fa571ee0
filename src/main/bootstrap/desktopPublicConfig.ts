/**
 * The public settings of an installed program. They are read from a file in the resources folder, validated as a whole
 * and copied into the process environment, where all modules read them. Existing environment values take precedence.
 */

import { DESKTOP_PUBLIC_BOOLEAN_FLAG_KEYS } from '../../shared/constants/publicFlags.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import { parseDesktopProtocolV2Flag } from '../../shared/teamAssets/desktopProtocolV2Flag.ts';
import { localFileStorageService } from '../services/storage/localFileStorageService.ts';

export const DESKTOP_PUBLIC_CONFIG_FILE_NAME = 'desktop-public-config.json';
/**
 * The complete list of keys the file may contain; one key outside it makes the whole file invalid.
 * A new key that is not a flag also needs a case in normalizeDesktopPublicConfigValue, or its
 * value is refused as unknown_key.
 */
export const DESKTOP_PUBLIC_CONFIG_KEYS = Object.freeze([
  'SUPABASE_URL',
  'SUPABASE_ANON_KEY',
  'PAID_AI_SERVER_BASE_URL',
  'R2_PUBLIC_URL_BASE',
  'R2_ACCOUNT_ID',
  'R2_BUCKET',
  'R2_VR_BUCKET',
  'VR_PUBLISH_PUBLIC_ORIGIN',
  ...DESKTOP_PUBLIC_BOOLEAN_FLAG_KEYS,
] as const);
export const REQUIRED_DESKTOP_PUBLIC_CONFIG_KEYS = Object.freeze(['SUPABASE_URL', 'SUPABASE_ANON_KEY'] as const);

export type DesktopPublicConfigKey = (typeof DESKTOP_PUBLIC_CONFIG_KEYS)[number];
export type DesktopPublicConfig = Partial<Record<DesktopPublicConfigKey, string>>;
type Env = Record<string, string | undefined>;

/** Environment variable names of keys that have more than one. The first name is preferred. */
export const DESKTOP_PUBLIC_CONFIG_ALIASES: Readonly<Partial<Record<DesktopPublicConfigKey, readonly string[]>>> =
  Object.freeze({
    PAID_AI_SERVER_BASE_URL: ['PAID_AI_SERVER_BASE_URL', 'PUBLIC_API_BASE_URL', 'TARVEXBRD_PAID_API_BASE_URL'],
  });

/**
 * In validation these words only select the error code. A key outside the list is refused either
 * way: R2_SECRET_ACCESS_KEY as forbidden_key, COLOUR as unknown_key.
 */
const FORBIDDEN_WORDS = /SECRET|PRIVATE|SERVICE_ROLE|ACCESS_KEY|API_KEY|TOKEN|PASSWORD|CREDENTIAL/i;
const FLAG_KEYS: readonly string[] = DESKTOP_PUBLIC_BOOLEAN_FLAG_KEYS;
const PUBLISHABLE_KEY = /^sb_publishable_\S{9,}$/;

export interface LoadOptions {
  env?: Env;
  fileSystem?: Pick<typeof localFileStorageService, 'existsSync' | 'readFileSync' | 'join'>;
  logger?: Pick<Console, 'info'>;
  /** True for an installed program, which does not start without the file. */
  required?: boolean;
  /**
   * Null or a blank string is handled like a missing file.
   */
  resourcesPath: string | null;
}

/**
 * A missing file is an error only if required is set, but a file that exists must be valid in
 * either case.
 */
export function loadDesktopPublicConfig(options: LoadOptions) {
  const { env = process.env, fileSystem = localFileStorageService, logger = console, required = false } = options;
  const filePath = resolveDesktopPublicConfigPath(options.resourcesPath);
  if (!filePath || !fileSystem.existsSync(filePath)) {
    if (required) throw refusal('missing_file', 'Packaged desktop public config is missing');
    // Without a file the environment stays as it is, and its values are not checked here.
    return { appliedKeys: [], filePath, loaded: false };
  }
  const appliedKeys = applyDesktopPublicConfig(readConfigFile(filePath, fileSystem), env);
  // Log the names of the keys only, never their values.
  logger.info('[desktop-public-config] loaded packaged public config', { keys: [...appliedKeys].sort() });
  return { appliedKeys, filePath, loaded: true };
}

export function resolveDesktopPublicConfigPath(resourcesPath: string | null | undefined): string | null {
  const folder = resourcesPath?.trim();
  return folder ? localFileStorageService.join(folder, DESKTOP_PUBLIC_CONFIG_FILE_NAME) : null;
}

/** Returns the keys that were written to the environment. */
export function applyDesktopPublicConfig(input: unknown, env: Env): DesktopPublicConfigKey[] {
  // Validate the whole file before the loop writes anything, so that an invalid file leaves the
  // environment unchanged. An invalid environment value is found only inside the loop, when
  // earlier keys may already be written.
  const config = validateDesktopPublicConfig(input);
  const appliedKeys: DesktopPublicConfigKey[] = [];
  for (const key of DESKTOP_PUBLIC_CONFIG_KEYS) {
    // An empty result means that no name of the key is set, and the file's value is used. A value
    // from the environment must pass the same checks as one from the file, so TEAM_PLAN_ENABLED
    // set to "true" throws.
    const present = resolveAliasedValue(key, env);
    const value = present ? normalizeDesktopPublicConfigValue(key, present) : config[key];
    if (value === undefined) continue;
    // The value is stored under the key itself even if it was found under an alias, so modules
    // need to read only one name.
    env[key] = value;
    appliedKeys.push(key);
  }
  return appliedKeys;
}

/**
 * With requireAuth set to false, only the check for missing auth keys is skipped. Unknown keys and
 * malformed values still throw.
 */
export function validateDesktopPublicConfig(input: unknown, { requireAuth = true } = {}): DesktopPublicConfig {
  if (typeof input !== 'object' || input === null || Array.isArray(input)) {
    throw refusal('invalid_shape', 'Desktop public config must be a JSON object');
  }
  const config: DesktopPublicConfig = {};
  for (const [key, value] of Object.entries(input)) {
    if (!isConfigKey(key)) {
      const reason = isForbiddenDesktopPublicConfigKey(key) ? 'forbidden_key' : 'unknown_key';
      throw refusal(reason, `Desktop public config key is not allowed: ${key}`, key);
    }
    config[key] = normalizeDesktopPublicConfigValue(key, value);
  }
  // An empty auth value has already thrown during normalization, so this finds keys that are
  // absent from the file.
  const missing = REQUIRED_DESKTOP_PUBLIC_CONFIG_KEYS.filter((key) => !config[key]);
  if (requireAuth && missing.length > 0) {
    const names = missing.join(', ');
    throw refusal('missing_auth', `Desktop public config is missing required public auth keys: ${names}`);
  }
  return config;
}

/** Builds the content of the settings file from an environment. The packaging script uses it. */
export function collectDesktopPublicConfig(env: Env, fallbackEnv: Env = {}): DesktopPublicConfig {
  const config: DesktopPublicConfig = {};
  for (const key of DESKTOP_PUBLIC_CONFIG_KEYS) {
    // All names of a key are tried in env before the fallback, so an alias in env beats the
    // preferred name in fallbackEnv. Keys without a value are left out, and missing auth keys are
    // not reported here.
    const value = resolveAliasedValue(key, env) || resolveAliasedValue(key, fallbackEnv);
    if (value) config[key] = normalizeDesktopPublicConfigValue(key, value);
  }
  return config;
}

/**
 * An allowed key is exempt, even with spaces around it, whatever words it contains.
 */
export function isForbiddenDesktopPublicConfigKey(key: string): boolean {
  return !isConfigKey(key.trim()) && FORBIDDEN_WORDS.test(key);
}

export function normalizeDesktopPublicConfigValue(key: string, value: unknown): string {
  if (FLAG_KEYS.includes(key)) {
    // Flags are compared exactly and not trimmed: the number 1, "true" and " 1" are all refused.
    if (value === '0' || value === '1') return value;
    throw refusal('invalid_boolean_flag', `${key} must be exactly 0 or 1`, key);
  }
  // A value that is not a string becomes an empty text, which each case below refuses with its own
  // error code.
  const text = typeof value === 'string' ? value.trim() : '';
  switch (key) {
    case 'SUPABASE_URL':
    case 'PAID_AI_SERVER_BASE_URL':
    case 'R2_PUBLIC_URL_BASE':
    case 'VR_PUBLISH_PUBLIC_ORIGIN':
      return normalizeAddress(key, text);
    case 'SUPABASE_ANON_KEY':
      if (PUBLISHABLE_KEY.test(text) || isLegacyAnonKey(text)) return text;
      throw refusal('invalid_anon_key', `${key} must be a Supabase publishable or legacy anon key`, key);
    case 'R2_ACCOUNT_ID':
      if (/^[0-9a-f]{32}$/i.test(text)) return text.toLowerCase();
      throw refusal('invalid_r2_account', `${key} must be a 32-character hexadecimal account id`, key);
    case 'R2_BUCKET':
    case 'R2_VR_BUCKET':
      // The three pieces of the pattern allow 1 + (1 to 61) + 1 characters, so a name has 3 to 63.
      // Dots and hyphens are accepted only inside it, which is why "-a" fails.
      if (/^[a-z0-9][a-z0-9.-]{1,61}[a-z0-9]$/.test(text)) return text;
      throw refusal('invalid_bucket', `${key} must be a lowercase R2 bucket name`, key);
    default:
      throw refusal('unknown_key', `Unknown desktop public config key: ${key}`, key);
  }
}

/** Throws if the setting for the second team asset protocol is anything other than "0" or "1". */
export function assertTeamAssetProtocolV2DesktopConfig(env: Env) {
  const key = 'TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED';
  // Presence is passed separately because an empty value is an error, while an absent key means
  // that the protocol is off.
  const flag = parseDesktopProtocolV2Flag({ present: Object.hasOwn(env, key), value: env[key] });
  if (flag.code) throw codedError(flag.code, { message: `${key} must be exactly 0 or 1 when present`, key });
  return flag;
}

function readConfigFile(filePath: string, files: Pick<typeof localFileStorageService, 'readFileSync'>): unknown {
  try {
    // An unreadable file and malformed JSON both end as read_failed, with the original message in
    // the text.
    return JSON.parse(files.readFileSync(filePath, 'utf8'));
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : String(cause);
    throw refusal('read_failed', `Failed to read packaged desktop public config: ${reason}`);
  }
}

function resolveAliasedValue(key: DesktopPublicConfigKey, env: Env): string {
  const values = (DESKTOP_PUBLIC_CONFIG_ALIASES[key] ?? [key]).map((name) => env[name] ?? '');
  // Flags keep their spaces, so that " 1" reaches the exact check and is refused. Other values are
  // trimmed first, so one made only of spaces counts as unset and the next alias is tried.
  const readable = FLAG_KEYS.includes(key) ? values : values.map((value) => value.trim());
  return readable.find((value) => value !== '') ?? '';
}

function normalizeAddress(key: string, text: string): string {
  const address = URL.parse(text);
  if (!address) throw refusal('invalid_url', `${key} must be an http(s) URL`, key);
  if (!/^https?:$/.test(address.protocol) || address.username || address.password) {
    throw refusal('invalid_url', `${key} must be an http(s) URL without credentials`, key);
  }
  address.search = '';
  address.hash = '';
  return address.href.replace(/\/+$/, '');
}

/** Checks that the token's payload names the public role. A token for any other role would be a secret. */
function isLegacyAnonKey(text: string): boolean {
  const parts = text.split('.');
  // Node's base64url decoder skips whitespace, so a key broken by a space or line break would pass
  // without this test.
  if (parts.length !== 3 || /\s/.test(text)) return false;
  try {
    return JSON.parse(Buffer.from(parts[1] ?? '', 'base64url').toString('utf8'))?.role === 'anon';
  } catch {
    return false;
  }
}

function isConfigKey(key: string): key is DesktopPublicConfigKey {
  // The cast is needed because includes on the literal list would accept only known keys as its
  // argument.
  return (DESKTOP_PUBLIC_CONFIG_KEYS as readonly string[]).includes(key);
}

/**
 * The reason becomes the end of the error code: "invalid_url" gives
 * "desktop_public_config_invalid_url". The key stays null if the error concerns the file as a
 * whole.
 */
function refusal(reason: string, message: string, key: string | null = null): Error {
  return codedError(`desktop_public_config_${reason}`, { message, key });
}
