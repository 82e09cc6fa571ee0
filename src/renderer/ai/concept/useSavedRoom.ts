/** Saves the planned room on this computer, so that it survives a crash or a restart. */
import { useEffect, useRef } from 'react';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { useDebouncedSave } from '../../platform/drafts/useDebouncedSave.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import type { Domain } from './room/roomShape.ts';

const SAVE_DELAY_MS = 600;
const rooms = createDrafts('concept-room');

export function useSavedRoom({ settings, change }: Pick<ToolSession, 'settings' | 'change'>): void {
  const room = useRef(rooms.of('current')).current;
  const scheduleSave = useDebouncedSave('current', SAVE_DELAY_MS);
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

  useEffect(() => {
    // Also replaces a save that is still waiting after the user has started over.
    scheduleSave(async () => isEmpty || room.write(settings));
  }, [room, settings, isEmpty, scheduleSave]);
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
