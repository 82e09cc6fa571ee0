import { createThrottle } from '../../../../shared/async/throttle.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain, onMainEvent } from '../../../bridge/index.ts';
import { followInvites } from '../../../project/access/inviteNotices.ts';
import { tourSession } from './tourSession.ts';

/** The server sends a notice for every saved board of a team. */
const CHECK_INTERVAL_MS = 2_000;

/**
 * Checks the edit rights for a team's tour when the members of a team may have changed. Otherwise, a removed member could go
 * on editing until the next heartbeat. Returns a function that ends this.
 */
export function followTeamRights(): () => void {
  const checks = createThrottle(() => {
    const { project, source } = tourSession.store.getState();
    if (!project?.teamSource || source.readOnly) return;
    void checkLease(project.id).catch((error) => console.warn('[vr] the rights are unknown:', messageOf(error)));
  }, CHECK_INTERVAL_MS);
  const release = onMainEvent('board-share:invites-changed', (_event, { reason }) => {
    if (reason === 'team_catalog_changed') checks.run();
  });
  const unfollow = followInvites({ onMissed: checks.run });
  return () => {
    release();
    unfollow();
    checks.cancel();
  };
}

async function checkLease(projectId: string): Promise<void> {
  await invokeMain('vr-builder:team-source', { action: 'heartbeat', projectId });
  await tourSession.refreshSource();
}
