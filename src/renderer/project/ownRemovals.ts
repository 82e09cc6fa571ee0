/**
 * The teams and projects that the user is leaving or deleting here, and the invitations to folders that the user is leaving.
 * Their boards close without a notice about lost access, because the user knows why.
 */
const ids = new Set<unknown>();

export const isOwnRemoval = (id: unknown): boolean => ids.has(id);

export async function removeWithoutNotice<Result>(id: string, remove: () => Promise<Result>): Promise<Result> {
  ids.add(id);
  try {
    return await remove();
  } finally {
    ids.delete(id);
  }
}
