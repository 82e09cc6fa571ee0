/** The validation rules for sharing folders. */
import { z } from 'zod';
import { instant } from '../../../../shared/records/shapes.ts';
import { createShareRules, idRule, rule, trimmedText } from './shareRules.ts';

/**
 * A time zone is required: "2026-01-01T10:00:00Z" matches, but the same text without "Z" does not.
 * Up to six decimals of a second are allowed. The pattern checks only the shape, and month 13
 * would match it, so the value goes on to instant.
 */
const strictTime = z
  .string()
  .regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,6})?(Z|[+-]\d\d:\d\d)$/)
  .pipe(instant);

export const folderTime = (code: string) => rule(strictTime, code);
/**
 * The order matters. The maximum counts the spaces around the text, so 199 letters with two spaces
 * exceed a limit of 200. The minimum applies after trimming, so a text of spaces is refused.
 */
export const folderLabel = (longest: number, code: string) => rule(z.string().max(longest).trim().min(1), code);

/**
 * Folders can be shared only with the role 'editor', while single boards use 'reviewer'.
 */
export const folderRules = {
  ...createShareRules('project_share', [
    'authentication_required',
    'project_access_revoke_input_invalid',
    'project_collaboration_list_input_invalid',
    'project_invite_actor_unavailable',
    'project_invite_expiry_invalid',
    'project_invite_input_invalid',
    'project_invite_request_id_required',
    'project_invite_request_reused',
    'project_invite_response_invalid',
    'project_invite_role_invalid',
    'project_leave_actor_unavailable',
    'project_leave_input_invalid',
    'project_member_role_input_invalid',
    'project_member_search_actor_unavailable',
    'project_member_search_limit_invalid',
    'project_member_search_query_invalid',
    'project_member_search_rate_limited',
    'project_collaboration_project_unavailable',
    'project_id_invalid',
    'project_id_required',
  ]),
  projectId: rule(trimmedText(200), 'project_share_project_id_invalid'),
  role: rule(z.literal('editor'), 'project_share_role_invalid'),
  candidateId: idRule('project_share_candidate_id_invalid'),
  displayName: folderLabel(120, 'project_share_display_name_invalid'),
  email: folderLabel(254, 'project_share_email_label_invalid'),
  expiry: folderTime('project_share_expiry_invalid'),
};
