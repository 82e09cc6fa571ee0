/** The messages between `projectComputer.ts` and the test that watches it. */
export const FOLDERS = ['proj_default', 'proj_one', 'proj_two'] as const;

/** The range of changes to make. Changes are numbered. */
export interface Work {
  first: number;
  count: number;
}

export interface Change {
  /** Unique for each change, and written to the board that it changes. */
  marker: string;
  kind: 'create' | 'rename' | 'move' | 'save' | 'delete';
  boardId: string;
  /**
   * "local" means that the change is only on this computer so far. "unknown" means that the request failed, but the
   * server may have applied the change.
   */
  outcome?: 'done' | 'refused' | 'local' | 'unknown';
}
