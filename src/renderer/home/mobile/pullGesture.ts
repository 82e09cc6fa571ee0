/** Pulling a list down from its top to read it anew. */

export interface PullState {
  phase: 'idle' | 'pulling' | 'refreshing';
  /** Pixels that the list has followed the finger. */
  distance: number;
  /** Letting go now refreshes. */
  ready: boolean;
}

export const IDLE: PullState = { phase: 'idle', distance: 0, ready: false };
export const REFRESH_DISTANCE = 64;
const LONGEST_PULL = 112;
/** The list follows more and more slowly, so that its end can be felt. */
const RESISTANCE = 0.5;

export function attachPullGesture(
  element: HTMLElement,
  { onState, onRefresh }: { onState: (state: PullState) => void; onRefresh: () => unknown },
): () => void {
  let startY: number | null = null;
  let state = IDLE;
  const show = (next: PullState) => {
    state = next;
    // It lies under the finger, and goes back by itself.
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
      // Upwards it is an ordinary scroll, and stays one.
      if (state === IDLE) startY = null;
      else show(IDLE);
      return;
    }
    event.preventDefault();
    show({ phase: 'pulling', distance, ready: distance >= REFRESH_DISTANCE });
  }

  async function letGo(event: TouchEvent): Promise<void> {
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
    element.addEventListener(end, (event) => void letGo(event), { signal });
  }
  return () => {
    ended.abort();
    show(IDLE);
  };
}
