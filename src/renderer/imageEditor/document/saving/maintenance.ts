/** Deletes leftover data of interrupted saves and of team boards that no longer exist. */
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';

const CLEANED_AT_ONCE = 100;

let isDone = false;

/** Runs only once, before the first save in this window. Later, it could delete the pictures of a running save. */
export async function tidyUp(): Promise<void> {
  const expectedAccountUserId = currentExpectedUserId();
  if (isDone || !expectedAccountUserId) return;
  isDone = true;
  try {
    await deleteUnattached(expectedAccountUserId);
    await invokeMain('image-editor-draft:sweep-team', { expectedAccountUserId });
  } catch (error) {
    console.warn('[image editor] the next start will tidy up:', messageOf(error));
  }
}

/** Deletes pictures that were uploaded for a document whose save was never finished. */
async function deleteUnattached(expectedAccountUserId: string): Promise<void> {
  const taken = await invokeMain('image-editor-draft:take-unattached', { expectedAccountUserId });
  if (!taken.ok || taken.assets.length === 0) return;
  for (const assets of slicesOf(taken.assets, CLEANED_AT_ONCE)) {
    const isScheduled = await invokeMain('asset:schedule-aborted-board-import-assets', { assets }).then(
      ({ ok }) => ok,
      () => false,
    );
    if (isScheduled) continue;
    const saveId = crypto.randomUUID();
    await invokeMain('image-editor-draft:note-unattached', { expectedAccountUserId, saveId, assets });
  }
}
