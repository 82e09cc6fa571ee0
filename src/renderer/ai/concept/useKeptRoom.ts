/** Keeps the planned room on this computer, so that neither a crash nor a restart costs the work of an hour. */
import { useEffect, useRef } from 'react';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import type { Domain } from './room/roomShape.ts';

const SAVE_DELAY_MS = 600;
const rooms = createDrafts('concept-room');

export function useKeptRoom({ settings, change }: Pick<ToolSession, 'settings' | 'change'>): void {
  const room = useRef(rooms.of('current')).current;
  const newest = useRef({ settings, change });
  newest.current = { settings, change };
  const isEmpty = Object.keys(settings).length === 0;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the page opens. Later, empty means a new start.
  useEffect(() => {
    if (!isEmpty) return;
    let isCurrent = true;
    void room.read().then((kept) => {
      // Somebody may have begun another room meanwhile.
      const isFree = isCurrent && Object.keys(newest.current.settings).length === 0;
      if (isFree && isRecord(kept)) newest.current.change({ settings: kept as PlainRecord });
    });
    return () => {
      isCurrent = false;
    };
  }, []);
  // Leaving the page ends the timer of the last change.
  useEffect(
    () => () => {
      const last = newest.current.settings;
      if (Object.keys(last).length > 0) void room.write(last);
    },
    [room],
  );

  useEffect(() => {
    if (isEmpty) return;
    const timer = setTimeout(() => void room.write(settings), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [room, settings, isEmpty]);
}

/** Keeps what was planned in one domain, and returns what is kept of another one. */
export async function exchangeKeptRoom(
  { domain, settings }: { domain: Domain; settings: PlainRecord },
  next: Domain,
): Promise<PlainRecord> {
  await rooms.of(domain).write(settings);
  const kept = await rooms.of(next).read();
  return isRecord(kept) ? (kept as PlainRecord) : {};
}

export function forgetKeptRoom(): void {
  void rooms.of('current').remove();
}
