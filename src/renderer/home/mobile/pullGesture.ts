/** Reloads a list when the user pulls it down from the top. */

export interface PullState {
  phase: 'idle' | 'pulling' | 'refreshing';
  /** The distance that the list was moved, in pixels. */
  distance: number;
  /** True if releasing it reloads the list. */
  ready: boolean;
}

export const IDLE: PullState = { phase: 'idle', distance: 0, ready: false };
export const REFRESH_DISTANCE = 64;
const LONGEST_PULL = 112;
/** The list moves only half as far as the finger. */
const RESISTANCE = 0.5;

export function attachPullGesture(
  element: HTMLElement,
  { onState, onRefresh }: { onState: (state: PullState) => void; onRefresh: () => unknown },
): () => void {
  let startY: number | null = null;
  let state = IDLE;
  const show = (next: PullState) => {
    state = next;
    // Animate the list only when it returns, because it has to follow the finger without delay.
    element.style.transition = next.phase === 'pulling' ? '' : 'translate var(--sorn-motion) var(--sorn-ease)';
    element.style.translate = next.distance > 0 ? `0 ${next.distance}px` : '';
    onState(next);
  };

  function begin({ touches }: TouchEvent): void {
    const [finger] = touches;
    startY = touches.length === 1 && finger && element.scrollTop <= 0 && state === IDLE ? finger.clientY : null;
  }

  function pull(event: TouchEvent): void {
    const [finger] = event.touches;
    if (startY === null || !finger) return;
    const distance = Math.min((finger.clientY - startY) * RESISTANCE, LONGEST_PULL);
    if (distance <= 0) {
      // The user scrolls down, so don't handle this touch as a pull.
      if (state === IDLE) startY = null;
      else show(IDLE);
      return;
    }
    event.preventDefault();
    show({ phase: 'pulling', distance, ready: distance >= REFRESH_DISTANCE });
  }

  async function release(event: TouchEvent): Promise<void> {
    startY = null;
    if (state.phase !== 'pulling') return;
    if (!state.ready || event.type === 'touchcancel') return show(IDLE);
    show({ phase: 'refreshing', distance: REFRESH_DISTANCE, ready: true });
    try {
      await onRefresh();
    } finally {
      if (!ended.signal.aborted) show(IDLE);
    }
  }

  const ended = new AbortController();
  const { signal } = ended;
  element.addEventListener('touchstart', begin, { signal, passive: true });
  element.addEventListener('touchmove', pull, { signal, passive: false });
  for (const end of ['touchend', 'touchcancel'] as const) {
    element.addEventListener(end, (event) => void release(event), { signal });
  }
  return () => {
    ended.abort();
    show(IDLE);
  };
}
