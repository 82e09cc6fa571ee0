import { readBrandedEnvFlag } from '../../utils/brandedEnv.ts';

export function debugHistory(line: string, ...facts: unknown[]): void {
  const { env } = process;
  const isOn = readBrandedEnvFlag(env, 'DEBUG_HISTORY') || readBrandedEnvFlag(env, 'DEBUG');
  if (isOn || /history/i.test(env.DEBUG ?? '')) console.debug(line, ...facts);
}
