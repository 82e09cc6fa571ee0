/**
 * Aborts a transfer that makes no progress for `ms`, for example after the computer has changed its network. A limit for the
 * whole transfer would end every large file on a slow connection. Call `stop` at the end.
 */
export function createStallTimer(ms: number, createError: () => Error) {
  const stalled = new AbortController();
  let timer: NodeJS.Timeout | undefined;

  function noteProgress(): void {
    clearTimeout(timer);
    timer = setTimeout(() => stalled.abort(createError()), ms);
  }

  noteProgress();
  return {
    signal: stalled.signal,
    /** Returns the same body, whose parts count as progress. */
    watch(body: ReadableStream<Uint8Array>): ReadableStream<Uint8Array> {
      const watched = new TransformStream<Uint8Array, Uint8Array>({
        transform(part, controller) {
          noteProgress();
          controller.enqueue(part);
        },
      });
      return body.pipeThrough(watched);
    },
    stop: () => clearTimeout(timer),
  };
}
