/** Checks that every channel runs first: whether the page belongs to the signed-in account. */

import type { ProjectRefusal } from '../../../../shared/channels/projectAnswers.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { authSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import { ACCOUNT_CHANGED, refused } from '../projectRefusals.ts';

export type ChannelFence = (payload: LooseRecord) => ProjectRefusal | null;

export function signedInUserId(): string | null {
  return userIdOf(authSessionProvider.getCurrentSession());
}

/** Accepts a page that names no account. The operation then runs for the signed-in one. */
export function validateExpectedAccount({ expectedUserId }: LooseRecord): ProjectRefusal | null {
  return !expectedUserId || expectedUserId === signedInUserId() ? null : ACCOUNT_CHANGED;
}

export function validateExpectedShareAccount(
  payload: LooseRecord,
  requiredError = 'board_share_expected_user_required',
): ProjectRefusal | null {
  const { expectedUserId } = payload;
  const isNamed = typeof expectedUserId === 'string' && expectedUserId !== '';
  return isNamed ? validateExpectedAccount(payload) : refused('account-mismatch', requiredError);
}

/**
 * For open boards, which reconnect when their user has signed in again. With the error for a changed account, the window
 * would show that the user has lost access.
 */
export function validateExpectedBoardAccount(payload: LooseRecord): ProjectRefusal | null {
  const refusal = validateExpectedShareAccount(payload, 'board_collaboration_expected_user_required');
  const reauth = authSessionProvider.getReauthState();
  const mustSignInAgain = refusal && reauth && reauth.userId === payload.expectedUserId;
  return mustSignInAgain ? refused('auth-unavailable', 'board_collaboration_session_unavailable') : refusal;
}

/** For leaving a board, which is valid only for the sign-in that the page has seen. */
export function validateExpectedBoardSelfLeaveFence(payload: LooseRecord): ProjectRefusal | null {
  const refusal = validateExpectedShareAccount(payload);
  if (refusal) return refusal;
  const { expectedSessionIncarnation: expected } = payload;
  return Number(expected) >= 1 && expected === authSessionProvider.getSessionIncarnation() ? null : ACCOUNT_CHANGED;
}

/** For operations that need the server, and therefore a signed-in account. */
export function validateExpectedSession(payload: LooseRecord): ProjectRefusal | null {
  return validateExpectedAccount(payload) ?? (authSessionProvider.getCurrentSession() ? null : ACCOUNT_CHANGED);
}

export function requiring(requiredError: string): ChannelFence {
  return (payload) => validateExpectedShareAccount(payload, requiredError);
}

/** Runs the check first, and the operation only if the check refuses nothing. */
export function fenced<Answer>(
  fence: ChannelFence,
  operation: (payload: LooseRecord) => Promise<Answer>,
): (payload: unknown) => Promise<Answer | ProjectRefusal> {
  return fencedAsSent(fence, (payload) => operation(recordOf(payload)));
}

/** For operations whose argument may also be a plain id. */
export function fencedAsSent<Answer>(
  fence: ChannelFence,
  operation: (payload: unknown) => Promise<Answer>,
): (payload: unknown) => Promise<Answer | ProjectRefusal> {
  return async (payload) => fence(recordOf(payload)) ?? operation(payload);
}
