/** The error code if the page was saved by somebody else since the editor loaded it. */
export const PAGE_REVISION_CONFLICT_CODE = 'page_revision_conflict';

/** Looks for the code anywhere in the text, because it may be part of a longer message. */
export function isPageRevisionConflict(code: unknown): boolean {
  return typeof code === 'string' && code.includes(PAGE_REVISION_CONFLICT_CODE);
}
