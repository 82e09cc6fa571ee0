/*
 * Connects the pull gesture to React: the hook attaches it to the given element, keeps the state
 * that it reports and returns an indicator drawn from that state. The gesture moves the element
 * through its style, so the state here serves only the indicator.
 */
import { RefreshCw } from 'lucide-react';
import { type CSSProperties, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { attachPullGesture, IDLE, type PullState, REFRESH_DISTANCE } from './pullGesture.ts';
import './pullToRefresh.css';

/** Adds the gesture to the scroll container. Returns the indicator, which has to be rendered above the list. */
export function usePullToRefresh(
  element: RefObject<HTMLElement | null>,
  { enabled = false, onRefresh }: { enabled?: boolean; onRefresh: () => unknown },
): ReactNode {
  const [state, setState] = useState(IDLE);
  const newest = useRef(onRefresh);
  // Updated on each render, so the gesture calls the latest callback without being attached again,
  // which would reset a pull in progress.
  newest.current = onRefresh;
  useEffect(() => {
    if (!enabled || !element.current) return;
    return attachPullGesture(element.current, { onState: setState, onRefresh: () => newest.current() });
  }, [element, enabled]);
  return enabled ? <PullToRefreshIndicator state={state} /> : null;
}

export function PullToRefreshIndicator({ state: { phase, distance, ready } }: { state: PullState }) {
  const { t } = useTranslation();
  const isRefreshing = phase === 'refreshing';
  const marks = { 'is-pulling': phase === 'pulling', 'is-ready': ready, 'is-refreshing': isRefreshing };
  const names = Object.entries(marks).flatMap(([name, holds]) => (holds ? name : []));
  // The icon has turned 270 degrees when the pull is ready: 32 of 64 pixels give 135.
  const turn = Math.round((distance / REFRESH_DISTANCE) * 270);
  return (
    <div
      className={['mobile-pull', ...names].join(' ')}
      style={{ '--mobile-pull-turn': `${turn}deg` } as CSSProperties}
      {...(isRefreshing ? { role: 'status', 'aria-label': t('mobile.refreshing') } : { 'aria-hidden': true })}
    >
      <RefreshCw size={18} strokeWidth={1.6} aria-hidden />
    </div>
  );
}
