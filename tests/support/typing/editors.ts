import type { Page } from 'playwright-core';
import type { LocalCloud, Program } from '../program.ts';
import type { TypingOptions } from './run.ts';

/** A signed-in program with an empty project, in which the editors open their documents. */
export interface TypingDesk {
  cloud: LocalCloud;
  program: Program;
  page: Page;
}

/** Each returns a description of the rounds that ended with unexpected content. */
export const TYPING_EDITORS: Record<string, (desk: TypingDesk, options: TypingOptions) => Promise<string[]>> = {};
