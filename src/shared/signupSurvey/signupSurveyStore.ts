/** The account's one row of survey answers. Row security admits nobody to another account's row. */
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
/** PostgreSQL's code for a row that exists already. */
const UNIQUE_VIOLATION = '23505';

export async function readSignupSurvey({ client, userId }: Account): Promise<SignupSurveyAnswer> {
  const { data, error } = await client.from(TABLE).select(COLUMNS).eq('user_id', userId).maybeSingle();
  if (error) return { success: false, error: error.message || 'signup_survey_read_failed' };
  return { success: true, survey: signupSurveyFromRow(data) };
}

/** Decides which of several windows or computers shows the survey: the first to insert the row. */
export async function startSignupSurvey({ client, userId }: Account): Promise<SignupSurveyAnswer> {
  const row = { user_id: userId, ...signupSurveyToRow({}) };
  const { data, error } = await client.from(TABLE).insert(row).select(COLUMNS).maybeSingle();
  if (error?.code === UNIQUE_VIOLATION) return { success: false, error: 'signup_survey_already_shown' };
  return written(data, error);
}

/** Only while the survey is in progress: a late save never replaces what was finished, skipped or cleared elsewhere. */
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

/** No row means that nothing was written, and the survey would come up again at the next start. */
function written(
  row: Parameters<typeof signupSurveyFromRow>[0],
  error: { message: string } | null,
): SignupSurveyAnswer {
  if (error) return { success: false, error: error.message || 'signup_survey_save_failed' };
  if (!row) return { success: false, error: 'signup_survey_not_saved' };
  return { success: true, survey: signupSurveyFromRow(row) };
}
