/** The short survey that new accounts see once: its questions, answers and who is asked. */
export const SIGNUP_SURVEY_VERSION = 1;
export const SIGNUP_SURVEY_ELIGIBLE_DAYS = 14;
export const SIGNUP_SURVEY_GOALS_MAX = 3;

export const SIGNUP_SURVEY_STATUS = Object.freeze({
  IN_PROGRESS: 'in_progress',
  COMPLETED: 'completed',
  SKIPPED: 'skipped',
  /** The user has deleted the answers. The survey is never shown again. */
  CLEARED: 'cleared',
} as const);

/** The ids are stored. To change the meaning of an option, add a new id and never reuse an old one. */
export const SIGNUP_SURVEY_QUESTIONS = Object.freeze([
  {
    key: 'role',
    multi: false,
    options: ['interior_design', 'architecture', 'construction', 'product_planning', 'student', 'home', 'other'],
  },
  { key: 'teamSize', multi: false, options: ['solo', 'team_2_5', 'team_6_20', 'team_21_plus'] },
  {
    key: 'goals',
    multi: true,
    options: [
      'image_generation',
      'collab_board',
      'vr_publishing',
      'project_management',
      'material_simulation',
      'ai_video',
    ],
  },
  {
    key: 'source',
    multi: false,
    options: ['instagram', 'referral', 'partner', 'search', 'youtube', 'ads', 'school_event', 'other'],
  },
] as const);

type Question = (typeof SIGNUP_SURVEY_QUESTIONS)[number];
export type SignupSurveyKey = Question['key'];
type Option<Key extends SignupSurveyKey> = Extract<Question, { key: Key }>['options'][number];

export type SignupSurveyStatus = (typeof SIGNUP_SURVEY_STATUS)[keyof typeof SIGNUP_SURVEY_STATUS];

export interface SignupSurvey {
  status: SignupSurveyStatus;
  /** The last step that the user reached, from 0 to 4. */
  lastStep: number;
  role: Option<'role'> | null;
  teamSize: Option<'teamSize'> | null;
  goals: Option<'goals'>[];
  source: Option<'source'> | null;
}

/** The columns of a row in `account_signup_surveys`, without the account. */
export interface SignupSurveyRow {
  survey_version: number;
  status: SignupSurveyStatus;
  last_step: number;
  role: string | null;
  team_size: string | null;
  goals: string[];
  source: string | null;
}

const [ROLE, TEAM_SIZE, GOALS, SOURCE] = SIGNUP_SURVEY_QUESTIONS;
const ROLES_WITHOUT_TEAM: readonly unknown[] = ['student', 'home'];
const DAY_MS = 86_400_000;

export function signupSurveyStepKeys({ role }: { role?: unknown }): SignupSurveyKey[] {
  const keys = SIGNUP_SURVEY_QUESTIONS.map(({ key }) => key);
  return ROLES_WITHOUT_TEAM.includes(role) ? keys.filter((key) => key !== 'teamSize') : keys;
}

/** Treats unknown values as unanswered, because stored rows can contain options that no longer exist. */
export function normalizeSignupSurvey(value: { readonly [Field in keyof SignupSurvey]?: unknown }): SignupSurvey {
  const status = Object.values(SIGNUP_SURVEY_STATUS).find((known) => known === value.status) ?? 'in_progress';
  if (status === 'cleared') return { status, lastStep: 0, role: null, teamSize: null, goals: [], source: null };
  const role = oneOf(ROLE.options, value.role);
  const goals = Array.isArray(value.goals) ? value.goals.flatMap((goal) => oneOf(GOALS.options, goal) ?? []) : [];
  return {
    status,
    lastStep: Number.isInteger(value.lastStep) ? Math.min(Math.max(Number(value.lastStep), 0), 4) : 0,
    role,
    teamSize: ROLES_WITHOUT_TEAM.includes(role) ? null : oneOf(TEAM_SIZE.options, value.teamSize),
    goals: [...new Set(goals)].slice(0, SIGNUP_SURVEY_GOALS_MAX),
    source: oneOf(SOURCE.options, value.source),
  };
}

export function signupSurveyFromRow(row: { readonly [Column in keyof SignupSurveyRow]?: unknown } | null) {
  return row && normalizeSignupSurvey({ ...row, lastStep: row.last_step, teamSize: row.team_size });
}

export function signupSurveyToRow(survey: Parameters<typeof normalizeSignupSurvey>[0]): SignupSurveyRow {
  const { status, lastStep, role, teamSize, goals, source } = normalizeSignupSurvey(survey);
  return {
    survey_version: SIGNUP_SURVEY_VERSION,
    status,
    last_step: lastStep,
    role,
    team_size: teamSize,
    goals,
    source,
  };
}

/** Returns false for accounts that are older than the survey period or whose age is unknown. */
export function isSignupSurveyEligible({
  userCreatedAt,
  survey,
  now = Date.now(),
}: {
  userCreatedAt: string | null | undefined;
  survey: SignupSurvey | null;
  now?: number;
}): boolean {
  if (survey) return false;
  return now - Date.parse(userCreatedAt ?? '') <= SIGNUP_SURVEY_ELIGIBLE_DAYS * DAY_MS;
}

function oneOf<Choice extends string>(options: readonly Choice[], value: unknown): Choice | null {
  return options.find((option) => option === value) ?? null;
}
