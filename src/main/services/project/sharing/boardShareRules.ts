/** The validation rules for sharing single boards. */
import { z } from 'zod';
import { createShareRules, idRule, labelOrNullRule, rule, trimmedText } from './shareRules.ts';

/**
 * Exported so that other code can apply the same limit as the boardId rule below.
 */
export const MAX_BOARD_ID_LENGTH = 200;

/**
 * Capitals are refused, not converted: "a@b" passes and "A@b" fails, so a caller has to lowercase
 * the text first. The pattern wants exactly one "@" with something on both sides and no white
 * space.
 */
const email = z
  .string()
  .min(3)
  .max(254)
  .regex(/^[^@\s]+@[^@\s]+$/)
  .refine((text) => text === text.toLowerCase());

/**
 * The listed codes belong to the board functions, and the prefix 'board_share' sets them apart
 * from the folder rules. The entries after the spread replace any of the same name that
 * createShareRules returns. A single board can be shared only with the role 'reviewer'.
 */
export const boardRules = {
  ...createShareRules('board_share', [
    'authentication_required',
    'board_access_revoke_input_invalid',
    'board_leave_actor_unavailable',
    'board_leave_input_invalid',
    'board_collaboration_list_input_invalid',
    'board_collaboration_profile_actor_unavailable',
    'board_collaboration_identity_input_invalid',
    'board_collaboration_profiles_input_invalid',
    'board_member_search_board_id_invalid',
    'board_member_search_board_unavailable',
    'board_member_search_limit_invalid',
    'board_member_search_query_invalid',
    'board_member_search_rate_limited',
    'board_invite_board_id_invalid',
    'board_invite_email_invalid',
    'board_invite_expiry_invalid',
    'board_invite_request_id_required',
    'board_invite_request_reused',
    'board_invite_response_invalid',
    'board_invite_role_invalid',
    'board_member_role_input_invalid',
    'board_share_mode_input_invalid',
  ]),
  boardId: rule(trimmedText(MAX_BOARD_ID_LENGTH), 'board_share_board_id_invalid'),
  role: rule(z.literal('reviewer'), 'board_share_role_invalid'),
  email: rule(email, 'board_share_email_invalid'),
  displayName: labelOrNullRule(120, 'board_share_display_name_invalid'),
  avatarSource: labelOrNullRule(2048, 'board_share_avatar_source_invalid'),
  profileUserId: idRule('board_share_profile_user_id_invalid'),
};
