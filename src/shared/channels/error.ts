import type { Call } from './form.ts';

/** An error that occurred in a page. `context.screen` is the screen that was open. */
export interface RendererErrorReport {
  message: string;
  stack?: string;
  level?: 'error' | 'warn';
  context?: { screen?: string; [detail: string]: unknown };
}

export interface ErrorCalls {
  'log:renderer-error': Call<RendererErrorReport, { ok: true; recorded?: false }>;
}
