/** The channels for the account's survey answers. */

import type { SignupSurveyCalls } from '../../../shared/channels/signupSurvey.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import {
  clearSignupSurvey,
  readSignupSurvey,
  type SignupSurveyAnswer,
  saveSignupSurvey,
  startSignupSurvey,
} from '../../../shared/signupSurvey/signupSurveyStore.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';

/**
 * Taken from the store's own signature, so it follows when the store's parameter changes.
 */
type Account = Parameters<typeof readSignupSurvey>[0];
type SaveInput = SignupSurveyCalls['signup-survey:save']['argument'];

const ACCOUNT_CHANGED: SignupSurveyAnswer = { success: false, error: 'project_write_account_changed' };

/**
 * Reading may leave out the user id and then uses the signed-in account. Saving and clearing
 * change data, so they go through `forNamedAccount`, which insists on an id.
 */
export function register(channels: AppChannels): void {
  const { GET, SAVE, CLEAR } = IPC_CHANNELS.SIGNUP_SURVEY;
  channels.handle(GET, (payload) => forAccount(payload?.userId, readSignupSurvey));
  channels.handle(SAVE, (payload) => forNamedAccount(payload, (account) => save(account, payload)));
  channels.handle(CLEAR, (payload) => forNamedAccount(payload, clearSignupSurvey));
}

/**
 * `start` wins: answers sent along with it are ignored. A save without `survey` stores an empty
 * object.
 */
function save(account: Account, payload: SaveInput): Promise<SignupSurveyAnswer> {
  return payload.start ? startSignupSurvey(account) : saveSignupSurvey({ ...account, survey: payload.survey ?? {} });
}

/** Rejects a late save from a page that was opened for another account. */
async function forNamedAccount(
  payload: { userId: string } | undefined,
  operation: (account: Account) => Promise<SignupSurveyAnswer>,
): Promise<SignupSurveyAnswer> {
  return typeof payload?.userId === 'string' ? forAccount(payload.userId, operation) : ACCOUNT_CHANGED;
}

/**
 * Gets the client and the user id from one context, so the operation runs with a matching pair.
 * The id from the page is only compared and never passed on.
 */
async function forAccount(
  userId: string | undefined,
  operation: (account: Account) => Promise<SignupSurveyAnswer>,
): Promise<SignupSurveyAnswer> {
  try {
    const context = await getUserScopedDataContext();
    // The context reports a failure as a value, not as an exception, so it needs its own exit.
    if (context.error) return { success: false, error: context.error };
    if (userId !== undefined && userId !== context.userId) return ACCOUNT_CHANGED;
    // The `await` matters: without it, a rejected operation would bypass the catch below and reach
    // the channel.
    return await operation({ client: context.client, userId: context.userId });
  } catch (error) {
    console.error('[signup-survey] IPC handler failed:', error);
    return { success: false, error: errorTextForPage(error, 'signup_survey_failed') };
  }
}
