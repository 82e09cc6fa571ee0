/** Saves the planned room on this computer, so that it survives a crash or a restart. */
import { useState } from 'react';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { createDrafts, type Draft } from '../../platform/drafts/drafts.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { useToolDraft } from '../kit/page/useToolDraft.ts';
import type { Domain } from './room/roomShape.ts';
import { CONCEPT_TOOL } from './submitConcept.ts';

const rooms = createDrafts('concept-room');

export function useSavedRoom(session: ToolSession): void {
  const [draft] = useState(draftOfRoom);
  useToolDraft(CONCEPT_TOOL, session, draft);
}

/** The source is left out, because the room itself is the source. */
function draftOfRoom(): Draft {
  const room = rooms.of('current');
  return {
    read: async () => ({ settings: await room.read() }),
    write: (content) => room.write(recordOf(content).settings),
    remove: room.remove,
  };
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
