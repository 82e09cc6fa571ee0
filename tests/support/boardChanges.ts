/** What a computer and the test that watches it agree on. */
export const FOLDERS = ['proj_default', 'proj_one', 'proj_two'] as const;

/** Changes are numbered. */
export interface Work {
  first: number;
  count: number;
}

export interface Change {
  /** Its own, and left in what it changes. */
  marker: string;
  kind: 'create' | 'rename' | 'move' | 'save' | 'delete';
  boardId: string;
  /** "local": only this computer knows, and says so. "unknown": the server may have done it. */
  outcome?: 'done' | 'refused' | 'local' | 'unknown';
}
