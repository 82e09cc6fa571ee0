export interface DocumentRun {
  seed: string;
  steps: number;
  /** If only one person edits, there must never be a conflict. */
  editors: 'one' | 'both';
  /** Lets time pass for timers. */
  advance: (ms: number) => Promise<void>;
}
