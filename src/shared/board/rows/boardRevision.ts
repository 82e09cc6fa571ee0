/** The largest value of the column on the server. */
export const MAX_BOARD_REVISION = 2_147_483_647;

/**
 * Returns the server's revision number, or null if it is invalid. Compare the result with null, because 0 is a valid
 * revision.
 */
export function normalizeBoardRevision(value: unknown): number | null {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_BOARD_REVISION
    ? (value as number)
    : null;
}
