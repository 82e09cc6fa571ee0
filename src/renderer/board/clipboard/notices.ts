/** Explains to the user why nodes were not cut or pasted. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { TextKey } from '../../locales/index.ts';
import { commonFailureKeyOf, commonFailureOf } from '../../platform/errors/commonFailures.ts';
import { dismissToast } from '../../ui/index.ts';
import { showBoardNotice } from '../canvas/notices.ts';

const NOTICE_DELAY_MS = 1_000;

/**
 * Maps error codes to the text that the user sees. A code listed here takes precedence over the
 * common failures, and several codes share one text.
 */
const PASTE_FAILURES: Readonly<Record<string, TextKey>> = {
  board_read_only: 'canvas:notices.commit_failed',
  board_asset_source_missing: 'canvas:paste.sourceGone',
  board_not_found: 'canvas:paste.notAllowed',
  markup_edit_forbidden: 'canvas:paste.notAllowed',
  page_edit_forbidden: 'canvas:paste.notAllowed',
  sheet_edit_forbidden: 'canvas:paste.notAllowed',
  office_file_edit_forbidden: 'canvas:paste.notAllowed',
  edit_forbidden: 'canvas:paste.notAllowed',
  office_edits_separate: 'canvas:paste.editsSeparate',
  team_document_import_type_invalid: 'canvas:boardDocument.notForTeams',
  item_copy_unsent: 'canvas:paste.documentsUnsent',
  item_copy_uploading: 'canvas:paste.documentsUploading',
  auth_session_unavailable: 'canvas:paste.unreachable',
  board_asset_materialize_response_uncertain: 'canvas:paste.unreachable',
  board_asset_materialize_server_unavailable: 'canvas:paste.unreachable',
  markup_server_timeout: 'canvas:paste.unreachable',
  markup_server_unavailable: 'canvas:paste.unreachable',
  network_unavailable: 'canvas:paste.unreachable',
  paid_ai_server_timeout: 'canvas:paste.unreachable',
};

export function showPasteFailure(error: unknown): void {
  // Errors without a code are looked up by their message, so a message that equals a listed code
  // also finds its text.
  const code = codeOf(error) ?? messageOf(error);
  console.warn('[board] nodes were not pasted:', code);
  // The message can be any string. A plain lookup of one such as `constructor` would find an
  // inherited property instead of a text. If the common failures have no text either, the general
  // one below is shown.
  const text = Object.hasOwn(PASTE_FAILURES, code) ? PASTE_FAILURES[code] : commonFailureKeyOf(error);
  showBoardNotice(text ?? 'canvas:paste.failed', { type: 'error' });
}

/**
 * Relies on `cutItems` copying the files before it removes anything: if that copying rejects, the
 * board is unchanged.
 */
export function showCutFailure(error: unknown): void {
  console.warn('[board] nodes were not cut:', codeOf(error) ?? messageOf(error));
  // Say that the items are still on the board. Otherwise, users would paste a second copy.
  const isOffline = commonFailureOf(error) === 'offline';
  showBoardNotice(isOffline ? 'canvas:cut.unreachable' : 'canvas:cut.onlyCopied', { type: 'warning' });
}

/** Shows a notice if copying the files takes long. Returns the function that hides it. */
export function showWaiting(text: 'canvas:cut.waiting' | 'canvas:paste.waiting'): () => void {
  // If the work ends within a second and the caller hides the notice, it never appears.
  const timer = setTimeout(() => showBoardNotice(text, { duration: 0 }), NOTICE_DELAY_MS);
  // Has to be called after a failure too, or the notice would still appear later. It clears the
  // timer for a notice that is not shown yet, and dismisses one that is.
  return () => {
    clearTimeout(timer);
    dismissToast(text);
  };
}
