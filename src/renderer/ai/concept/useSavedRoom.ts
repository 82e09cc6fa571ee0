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
  const replacedRoom = rooms.of('replaced');
  return {
    async read() {
      const [settings, replaced] = await Promise.all([room.read(), replacedRoom.read()]);
      return { settings, ...(isRecord(replaced) && { replaced: { settings: replaced } }) };
    },
    async write(content) {
      const { settings, replaced } = recordOf(content);
      if (replaced) await replacedRoom.write(recordOf(replaced).settings);
      else await replacedRoom.remove();
      return room.write(settings);
    },
    async remove() {
      await Promise.all([room.remove(), replacedRoom.remove()]);
    },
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
