/**
 * Decides how often open documents are written to their rows. Each write stores the whole board, however small the edit
 * was, so large boards are written less often. This is safe: the log contains every edit, and code that needs the
 * current row calls `flush` first.
 */
const BYTES_PER_MS = 50;
const LONGEST_PAUSE_MS = 30_000;

interface Pause {
  end: number;
  timer?: NodeJS.Timeout;
}

export function createStoreThrottle(store: (name: string) => Promise<void>) {
  const pauses = new Map<string, Pause>();

  function end(name: string): void {
    clearTimeout(pauses.get(name)?.timer);
    pauses.delete(name);
  }

  return {
    end,

    /** Starts a pause after a document was stored. */
    begin(name: string, storedBytes: number): void {
      end(name);
      pauses.set(name, { end: Date.now() + Math.min(storedBytes / BYTES_PER_MS, LONGEST_PAUSE_MS) });
    },

    /** Returns false if the document can be stored now. Otherwise it is stored at the end of its pause. */
    postpone(name: string): boolean {
      const pause = pauses.get(name);
      const rest = pause ? pause.end - Date.now() : 0;
      if (!pause || rest <= 0) return false;
      pause.timer ??= setTimeout(() => void store(name), rest).unref();
      return true;
    },
  };
}
