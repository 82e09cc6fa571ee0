import type { Call } from './form.ts';

/** What a page tells of an error of its own; `context.screen` names the screen that was open. */
export interface RendererErrorReport {
  message: string;
  stack?: string;
  level?: 'error' | 'warn';
  context?: { screen?: string; [detail: string]: unknown };
}

export interface ErrorCalls {
  'log:renderer-error': Call<RendererErrorReport, { ok: true; recorded?: false }>;
}
