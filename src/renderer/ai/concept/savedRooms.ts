/** Saves the planned room on this computer, so that it survives a crash or a restart. */
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import type { Domain } from './room/roomShape.ts';

const rooms = createDrafts('concept-room');
const current = rooms.of('current');

export const saveRoom = (settings: PlainRecord) => current.write(settings);
export const removeSavedRoom = () => current.remove();

export async function readSavedRoom(): Promise<PlainRecord | null> {
  const saved = await current.read();
  return isRecord(saved) ? (saved as PlainRecord) : null;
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
