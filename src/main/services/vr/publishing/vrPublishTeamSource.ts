/**
 * Validates the binding of a team's tour, which is published from the team's copy on the server. The binding contains
 * the id and the revision of that copy.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { type VrTeamSource, vrTeamSource } from '../../../../shared/vr/publishing/publishShapes.ts';
import { TEAM_PROJECT_PREFIX, teamSources } from '../sources/vrSourceFamilies.ts';

/** Returns undefined for a personal tour. The binding must belong to the tour with this local id. */
export function normalizeTeamSource(value: unknown, localProjectId: string): VrTeamSource | undefined {
  if (value === undefined) {
    if (localProjectId.startsWith(TEAM_PROJECT_PREFIX)) throw codedError('vr_publish_team_source_required');
    return undefined;
  }
  const source = readExact(vrTeamSource, value, () => codedError('vr_publish_team_source_invalid'));
  if (teamSources.localProjectId(source) !== localProjectId) throw codedError('vr_publish_team_source_binding_invalid');
  return source;
}
