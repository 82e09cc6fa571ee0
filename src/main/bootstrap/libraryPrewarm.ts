export const LIBRARY_PREWARM_SETTLED_MARK = 'homeListReady';
export const LIBRARY_PREWARM_FALLBACK_MS = 45_000;

/**
 * Loads the hidden library window after the main screen has started, so that they do not compete for the CPU. If the
 * sign-in screen stays open for long, the window is loaded after a timeout, and again once the home list is shown.
 */
export function createLibraryPrewarmTrigger({
  schedulePrewarm,
  fallbackMs = LIBRARY_PREWARM_FALLBACK_MS,
  timers = { setTimeout, clearTimeout },
}: {
  schedulePrewarm: () => unknown;
  fallbackMs?: number;
  timers?: { setTimeout: typeof setTimeout; clearTimeout: typeof clearTimeout };
}) {
  let disposed = false;
  let settled = false;
  let fallback: ReturnType<typeof setTimeout> | null = null;

  const stopFallback = (): void => {
    if (fallback) timers.clearTimeout(fallback);
  };
  const prewarm = (): void => {
    try {
      schedulePrewarm();
    } catch (error) {
      console.warn('[library] prewarm schedule failed:', error);
    }
  };

  return Object.freeze({
    arm(): boolean {
      if (disposed || settled || fallback) return false;
      fallback = timers.setTimeout(() => {
        if (!disposed && !settled) prewarm();
      }, fallbackMs);
      fallback.unref?.();
      return true;
    },
    noteRendererMark(name: string): boolean {
      if (disposed || settled || name !== LIBRARY_PREWARM_SETTLED_MARK) return false;
      settled = true;
      stopFallback();
      prewarm();
      return true;
    },
    dispose(): boolean {
      if (disposed) return false;
      disposed = true;
      stopFallback();
      return true;
    },
  });
}
