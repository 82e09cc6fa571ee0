/** Reads and writes the account's survey answers. Row-level security prevents access to those of other accounts. */
import type { SupabaseClient } from '@supabase/supabase-js';
import {
  type normalizeSignupSurvey,
  type SignupSurvey,
  signupSurveyFromRow,
  signupSurveyToRow,
} from './signupSurveyContract.ts';

export type SignupSurveyAnswer = { success: true; survey: SignupSurvey | null } | { success: false; error: string };

interface Account {
  client: SupabaseClient;
  userId: string;
}

const TABLE = 'account_signup_surveys';
const COLUMNS = 'status, last_step, role, team_size, goals, source';
/** The PostgreSQL error code if the row already exists. */
const UNIQUE_VIOLATION = '23505';

export async function readSignupSurvey({ client, userId }: Account): Promise<SignupSurveyAnswer> {
  const { data, error } = await client.from(TABLE).select(COLUMNS).eq('user_id', userId).maybeSingle();
  if (error) return { success: false, error: error.message || 'signup_survey_read_failed' };
  return { success: true, survey: signupSurveyFromRow(data) };
}

/**
 * Inserts the row before the survey is shown. If several windows or computers try this at once, only the first one
 * succeeds and shows the survey.
 */
export async function startSignupSurvey({ client, userId }: Account): Promise<SignupSurveyAnswer> {
  const row = { user_id: userId, ...signupSurveyToRow({}) };
  const { data, error } = await client.from(TABLE).insert(row).select(COLUMNS).maybeSingle();
  if (error?.code === UNIQUE_VIOLATION) return { success: false, error: 'signup_survey_already_shown' };
  return written(data, error);
}

/**
 * Saves only while the survey is in progress, so that a late save never overwrites a survey that was finished, skipped
 * or cleared elsewhere.
 */
export async function saveSignupSurvey({
  survey,
  ...account
}: Account & { survey: Parameters<typeof normalizeSignupSurvey>[0] }): Promise<SignupSurveyAnswer> {
  const { data, error } = await update(account, survey).eq('status', 'in_progress').select(COLUMNS).maybeSingle();
  return written(data, error);
}

export async function clearSignupSurvey(account: Account): Promise<SignupSurveyAnswer> {
  const { data, error } = await update(account, { status: 'cleared' }).select(COLUMNS).maybeSingle();
  return written(data, error);
}

function update({ client, userId }: Account, survey: Parameters<typeof normalizeSignupSurvey>[0]) {
  const row = { ...signupSurveyToRow(survey), updated_at: new Date().toISOString() };
  return client.from(TABLE).update(row).eq('user_id', userId);
}

/** Returns an error if no row was written, because the survey would otherwise be shown again at the next start. */
function written(
  row: Parameters<typeof signupSurveyFromRow>[0],
  error: { message: string } | null,
): SignupSurveyAnswer {
  if (error) return { success: false, error: error.message || 'signup_survey_save_failed' };
  if (!row) return { success: false, error: 'signup_survey_not_saved' };
  return { success: true, survey: signupSurveyFromRow(row) };
}
