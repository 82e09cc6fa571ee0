/** What a channel tests before anything else: whether the page speaks for the account that is signed in. */

import type { ProjectRefusal } from '../../../../shared/channels/projectAnswers.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { authSessionProvider, userIdOf } from '../../../supabase/auth/authSessionProvider.ts';
import { ACCOUNT_CHANGED, refused } from '../projectRefusals.ts';

export type ChannelFence = (payload: LooseRecord) => ProjectRefusal | null;

export function signedInUserId(): string | null {
  return userIdOf(authSessionProvider.getCurrentSession());
}

/** A page that names nobody is served: the work runs as whoever is signed in. */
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

/** Leaving a board is bound to the one sign-in that the page saw. */
export function validateExpectedBoardSelfLeaveFence(payload: LooseRecord): ProjectRefusal | null {
  const refusal = validateExpectedShareAccount(payload);
  if (refusal) return refusal;
  const { expectedSessionIncarnation: expected } = payload;
  return Number(expected) >= 1 && expected === authSessionProvider.getSessionIncarnation() ? null : ACCOUNT_CHANGED;
}

/** For what the server must do and nobody else can: somebody has to be signed in. */
export function validateExpectedSession(payload: LooseRecord): ProjectRefusal | null {
  return validateExpectedAccount(payload) ?? (authSessionProvider.getCurrentSession() ? null : ACCOUNT_CHANGED);
}

export function requiring(requiredError: string): ChannelFence {
  return (payload) => validateExpectedShareAccount(payload, requiredError);
}

/** The operation behind its fence. */
export function fenced<Answer>(
  fence: ChannelFence,
  operation: (payload: LooseRecord) => Promise<Answer>,
): (payload: unknown) => Promise<Answer | ProjectRefusal> {
  return fencedAsSent(fence, (payload) => operation(recordOf(payload)));
}

/** For operations that take a bare id as well. */
export function fencedAsSent<Answer>(
  fence: ChannelFence,
  operation: (payload: unknown) => Promise<Answer>,
): (payload: unknown) => Promise<Answer | ProjectRefusal> {
  return async (payload) => fence(recordOf(payload)) ?? operation(payload);
}
