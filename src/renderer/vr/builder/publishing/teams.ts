/*
 * Creates one shared team membership, whose change callback does nothing.
 */
import { createTeamMembership } from '../../../project/teams/teamMembership.ts';

export const teams = createTeamMembership({ onChanged: () => {} });
