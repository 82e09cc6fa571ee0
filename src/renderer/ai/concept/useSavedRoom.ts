/** Saves the planned room on this computer, so that it survives a crash or a restart. */
import { useEffect, useRef } from 'react';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import type { Domain } from './room/roomShape.ts';

const SAVE_DELAY_MS = 600;
const rooms = createDrafts('concept-room');

export function useSavedRoom({ settings, change }: Pick<ToolSession, 'settings' | 'change'>): void {
  const room = useRef(rooms.of('current')).current;
  const newest = useRef({ settings, change });
  newest.current = { settings, change };
  const isEmpty = Object.keys(settings).length === 0;

  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when the page opens. Later, empty settings mean that the user has started over.
  useEffect(() => {
    if (!isEmpty) return;
    let isCurrent = true;
    void room.read().then((kept) => {
      // The user may have started another room in the meantime.
      const isFree = isCurrent && Object.keys(newest.current.settings).length === 0;
      if (isFree && isRecord(kept)) newest.current.change({ settings: kept as PlainRecord });
    });
    return () => {
      isCurrent = false;
    };
  }, []);
  // Saves the last change when the user leaves the page, because that cancels the timer.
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

/** Saves the plan of one domain, and returns the saved plan of the other one. */
export async function switchSavedRoom(
  { domain, settings }: { domain: Domain; settings: PlainRecord },
  next: Domain,
): Promise<PlainRecord> {
  await rooms.of(domain).write(settings);
  const kept = await rooms.of(next).read();
  return isRecord(kept) ? (kept as PlainRecord) : {};
}

export function removeSavedRoom(): void {
  void rooms.of('current').remove();
}
