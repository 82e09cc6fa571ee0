import type { PromptLanguage } from '../constants/closePromptTexts.ts';
import type { ProjectId } from '../ids.ts';
import type { Call, Refusal } from './form.ts';

/** The colors of the page's title bar, so that the window buttons match it. */
export type SaveOutcome = 'saved' | 'unsaved' | 'canceled';

export interface TitleBarInput {
  theme: 'light' | 'dark';
  color?: string;
  symbolColor?: string;
  height?: number;
}

export interface RendererReadySession {
  boardId: ProjectId;
  documentId: string | null;
  sessionEpoch: number;
  connectionGeneration: number | null;
  sessionKey: string | null;
  connectionId: string | null;
  providerGeneration: number | null;
  providerSessionKey: string | null;
}

/** The state that the page has frozen before closing, and how long it stays frozen. */
export interface RendererReadyFence {
  kind: 'board-session-renderer-ready-v1';
  accountUserId: string | null;
  accountGeneration: number;
  sessionIncarnation: number;
  deadlineAt: number;
  sessions: RendererReadySession[];
}

export type NativeCloseResponse =
  | { requestId: string; ready: true; mainLeaseFence: RendererReadyFence }
  | { requestId: string; ready: false; error: string };

export type NativeCloseAnswer =
  { ok: true; closing: true; closed: false; requestId: string } | { ok: boolean; closed: false; error: string };

export interface WindowCalls {
  'window-minimize': Call<void, void>;
  'window-maximize': Call<void, void>;
  'window-close': Call<void, void>;
  'window:native-close-response': Call<NativeCloseResponse, NativeCloseAnswer>;
  'window:force-preserve-response': Call<
    { requestId: string; ok: boolean },
    { ok: true; preserved: boolean } | Refusal<'window_force_preserve_request_stale'>
  >;
  /**
   * Saves the work in all other windows. `unsaved` means that one of them has changes that can't be saved. It stays open
   * and informs the user. `canceled` means that the user wants to keep a window open until its work is finished.
   */
  'window:save-others': Call<void, { outcome: SaveOutcome }>;
  'window-set-theme': Call<TitleBarInput | 'light' | 'dark', { ok: boolean }>;
  /** Dialogs of the main process then use the language of the windows. */
  'window:set-language': Call<PromptLanguage, void>;
}

export interface WindowMessages {
  'library-window-minimize': undefined;
  'library-window-close': undefined;
}

export interface WindowEvents {
  'window:native-close-request': { requestId: string };
  'window:force-preserve-request': { requestId: string };
}
