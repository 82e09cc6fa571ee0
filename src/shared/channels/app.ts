/*
 * Declares the calls, answers and events through which a page reports that its first screen is
 * ready and follows updates. A page obtains a `navigationGeneration` from
 * `app:get-startup-navigation` and sends it back in `app:renderer-ui-ready` with the state it
 * shows. Update state can be requested or arrives as an event.
 */
import type { Call, Refusal } from './form.ts';

/** The state that the first screen must show before the main window becomes visible. */
export interface StartupReadiness {
  uiState: 'login' | 'authenticated';
  sessionIncarnation: number;
  accountUserId: string | null;
}

/**
 * `accountUserId` is omitted and declared again because an extending interface can't make a
 * required property optional.
 */
export interface UiReadyReport extends Omit<StartupReadiness, 'accountUserId'> {
  navigationGeneration: number;
  accountUserId?: string | null;
}

/**
 * `ok: true` alone doesn't mean that this report revealed the window: with "already_revealed",
 * `revealed` is false.
 */
export type UiReadyAnswer =
  | { ok: true; revealed: true }
  | { ok: true; revealed: false; reason: 'already_revealed' }
  | Refusal<
      | 'startup_ui_ready_sender_rejected'
      | 'startup_ui_ready_generation_rejected'
      | 'startup_ui_ready_state_rejected'
      | 'startup_ui_ready_auth_rejected'
    >;

export type StartupNavigationAnswer =
  | { ok: true; navigationGeneration: number }
  | Refusal<'startup_ui_ready_sender_rejected' | 'startup_ui_ready_navigation_unavailable'>;

/** The state of an update: none, downloading, or waiting for a restart. */
export interface UpdateState {
  status: 'idle' | 'downloading' | 'ready';
  version: string | null;
  restarting: boolean;
  reminder: number;
}

export type UpdateRestartResult = { ok: true } | { ok: false; reason: 'not_ready' | 'unavailable' | 'busy' };

export interface AppCalls {
  'app:get-version': Call<void, { ok: true; version: string }>;
  'app:open-third-party-notices': Call<void, { ok: true } | Refusal<'third_party_notices_unavailable'>>;
  'app:get-startup-navigation': Call<void, StartupNavigationAnswer>;
  'app:renderer-ui-ready': Call<UiReadyReport, UiReadyAnswer>;
  'app:startup-mark': Call<{ name: string }, { ok: boolean }>;
  'app:update-state-get': Call<void, UpdateState>;
  'app:update-restart': Call<void, UpdateRestartResult>;
}

/**
 * Carries the complete state, in the same form as the answer to `app:update-state-get`.
 */
export interface AppEvents {
  'app:update-state-changed': UpdateState;
}
