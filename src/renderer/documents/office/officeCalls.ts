/** Calls about office files, and what a user can do when one fails. */
import type { OfficeFailure, OfficeFilesCalls } from '../../../shared/channels/officeFiles.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';

type Channel = keyof OfficeFilesCalls;
/**
 * Removes the failure from the possible answers, so callers can read the result without checking
 * success again.
 */
type Success<Name extends Channel> = Exclude<OfficeFilesCalls[Name]['answer'], OfficeFailure>;

export async function callOffice<Name extends Channel>(
  channel: Name,
  argument: OfficeFilesCalls[Name]['argument'],
): Promise<Success<Name>> {
  const answer = (await invokeMain(channel, argument as never)) as OfficeFilesCalls[Name]['answer'];
  if (answer.success) return answer as Success<Name>;
  const { error, reason } = answer as OfficeFailure;
  // Joins both parts into one code, so error a with reason b gets the text under
  // officeFiles:errors.a_b.
  throw codedError(reason ? `${error}_${reason}` : error);
}

export const isCancelled = (error: unknown): boolean => codeOf(error) === 'cancelled';

/**
 * Accepts a bare code or an error, and falls back to the message if the error has no code.
 */
export function describeOfficeError(error: unknown): string {
  const code = typeof error === 'string' ? error : (codeOf(error) ?? messageOf(error));
  const key = `officeFiles:errors.${code}`;
  // Messages can contain dots and colons, which i18next would read as separators in a key, so only
  // plain words are looked up.
  const isKnown = /^\w+$/.test(code) && i18n.exists(key);
  return isKnown ? textOf(key as TextKey) : commonFailureTextOr(error, i18n.t('officeFiles:errors.unknown'));
}
