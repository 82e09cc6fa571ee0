import type { TypingDesk } from './desk.ts';
import type { TypingOptions } from './run.ts';

/** Each returns a description of the rounds that ended with unexpected content. */
export const TYPING_EDITORS: Record<string, (desk: TypingDesk, options: TypingOptions) => Promise<string[]>> = {};
