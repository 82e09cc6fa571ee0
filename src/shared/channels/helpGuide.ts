import type { Call } from './form.ts';

/** `helpGuide` belongs to the page alone: any JSON value, null until something was saved. */
export type HelpGuideAnswer = { success: true; userId: string; helpGuide: unknown } | { success: false; error: string };

/** `userId` is the account that the page was opened for; a save for another one is refused. */
export interface HelpGuideCalls {
  'help-guide:get': Call<{ userId?: string } | undefined, HelpGuideAnswer>;
  'help-guide:save': Call<{ userId: string; helpGuide: unknown }, HelpGuideAnswer>;
}
