/** Words for the codes with which drawing documents refuse something. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n } from '../../locales/index.ts';

export const MAX_PDF_MB = 256;
/** With everything that is wrong as its message. */
export const DRAFT_INVALID = 'markup_draft_invalid';

/** What a user can do about it, in one sentence. */
export function describeSlideError(error: unknown): string {
  const code = typeof error === 'string' ? error : (codeOf(error) ?? messageOf(error));
  const key = `markup:errors.${code}`;
  const isKnown = /^[a-z_]+$/.test(code) && i18n.exists(key);
  return String(i18n.t((isKnown ? key : 'markup:errors.unknown') as 'markup:errors.unknown', { limit: MAX_PDF_MB }));
}
