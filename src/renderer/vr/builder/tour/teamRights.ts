import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { followRights } from '../../../project/access/inviteNotices.ts';
import { sourceProblemOf } from '../sourceState.ts';
import { tourSession } from './tourSession.ts';

/**
 * Checks the edit rights for a team's tour when the members of a team may have changed. Otherwise, a removed member could go
 * on editing until the next heartbeat, and could not edit after a new invitation. Returns a function that ends this.
 */
export function followTeamRights(): () => void {
  return followRights(() => {
    const { project, source } = tourSession.store.getState();
    const isRemoved = sourceProblemOf(source, null) === 'removed';
    if (!project || (source.readOnly && !isRemoved)) return;
    void checkLease(project.id).catch((error) => console.warn('[vr] the rights are unknown:', messageOf(error)));
  });
}

async function checkLease(projectId: string): Promise<void> {
  await invokeMain('vr-builder:team-source', { action: 'heartbeat', projectId });
  await tourSession.refreshSource();
}
