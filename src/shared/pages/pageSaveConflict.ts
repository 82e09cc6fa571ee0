/** A page save is refused with this code when another save went past the revision that the editor holds. */
export const PAGE_REVISION_CONFLICT_CODE = 'page_revision_conflict';

/** What carries a code to the screens may put words around it. */
export function isPageRevisionConflict(code: unknown): boolean {
  return typeof code === 'string' && code.includes(PAGE_REVISION_CONFLICT_CODE);
}
