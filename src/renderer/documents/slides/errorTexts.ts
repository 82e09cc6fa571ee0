/** Error messages for the error codes of slides. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';

/** The error of an invalid AI draft. Its message lists all problems. */
export const DRAFT_INVALID = 'markup_draft_invalid';

/** Returns a sentence that tells the user what to do. */
export function describeSlideError(error: unknown): string {
  const code = typeof error === 'string' ? error : (codeOf(error) ?? messageOf(error));
  const key = `markup:errors.${code}`;
  const isKnown = /^[a-z_]+$/.test(code) && i18n.exists(key);
  return isKnown ? textOf(key as TextKey) : commonFailureTextOr(error, i18n.t('markup:errors.unknown'));
}
