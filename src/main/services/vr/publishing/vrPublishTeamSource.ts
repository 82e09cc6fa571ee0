/** A team's tour is published from the team's copy on the server. The binding has its id and its revision. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { type VrTeamSource, vrTeamSource } from '../../../../shared/vr/publishing/publishShapes.ts';
import { TEAM_PROJECT_PREFIX, teamSources } from '../sources/vrSourceFamilies.ts';

/** Undefined for a tour of the user's own. The binding must belong to the tour that has this id on this computer. */
export function normalizeTeamSource(value: unknown, localProjectId: string): VrTeamSource | undefined {
  if (value === undefined) {
    if (localProjectId.startsWith(TEAM_PROJECT_PREFIX)) throw codedError('vr_publish_team_source_required');
    return undefined;
  }
  const source = readExact(vrTeamSource, value, () => codedError('vr_publish_team_source_invalid'));
  if (teamSources.localProjectId(source) !== localProjectId) throw codedError('vr_publish_team_source_binding_invalid');
  return source;
}
