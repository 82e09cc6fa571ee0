import type { Call } from './form.ts';

/** `helpGuide` can be any JSON value and is only used by the page. It is null until something has been saved. */
export type HelpGuideAnswer = { success: true; userId: string; helpGuide: unknown } | { success: false; error: string };

/** `userId` is the account for which the page was opened. A save is rejected if another account is signed in. */
export interface HelpGuideCalls {
  'help-guide:get': Call<{ userId?: string } | undefined, HelpGuideAnswer>;
  'help-guide:save': Call<{ userId: string; helpGuide: unknown }, HelpGuideAnswer>;
}
