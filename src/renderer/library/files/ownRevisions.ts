/**
 * The revisions of files and categories after the changes of this window. The displayed list is older if the user makes the
 * next change before it has been reloaded, and the server would reject that change.
 */
const ownRevisions = new Map<string, number>();

export function newestRevision({ id, revision }: { id: string; revision: number }): number {
  return Math.max(revision, ownRevisions.get(id) ?? 0);
}

/** Call this after the server has accepted a change that expected this revision. */
export function noteChanged(id: string, expectedRevision: number): void {
  ownRevisions.set(id, expectedRevision + 1);
}
