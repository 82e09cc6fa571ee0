/** The largest value that the server's column holds. */
export const MAX_BOARD_REVISION = 2_147_483_647;

/** The server's save counter. 0 is a revision, so compare the answer with null, never by its truth. */
export function normalizeBoardRevision(value: unknown): number | null {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_BOARD_REVISION
    ? (value as number)
    : null;
}
