/** Reads tuning settings from the environment, by the current prefix first and then by the older one. */
type Env = Record<string, string | undefined>;

const TRUE_WORDS = ['1', 'true', 'yes', 'on'];
const FALSE_WORDS = ['0', 'false', 'no', 'off'];

export function readBrandedEnv(env: Env, name: string): string | undefined {
  const setting = name.trim();
  if (!setting) return undefined;
  return env[`TARVEXBRD_${setting}`] || env[`SORN_${setting}`];
}

export function readFlag(value: unknown, fallback = false): boolean {
  if (typeof value === 'boolean') return value;
  const word = String(value ?? '')
    .trim()
    .toLowerCase();
  if (TRUE_WORDS.includes(word)) return true;
  return FALSE_WORDS.includes(word) ? false : fallback;
}

export function readBrandedEnvFlag(env: Env, name: string, fallback = false): boolean {
  return readFlag(readBrandedEnv(env, name), fallback);
}
