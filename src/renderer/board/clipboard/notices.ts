/** Explains to the user why nodes were not cut or pasted. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { TextKey } from '../../locales/index.ts';
import { dismissToast } from '../../ui/index.ts';
import { showBoardNotice } from '../canvas/notices.ts';

const NOTICE_DELAY_MS = 1_000;

/** The first matching pattern decides. */
const PASTE_FAILURES: readonly [RegExp, TextKey][] = [
  [/^board_read_only$/, 'canvas:notices.commit_failed'],
  [/^board_asset_source_missing$/, 'canvas:paste.sourceGone'],
  [/^board_not_found$|_forbidden$/, 'canvas:paste.notAllowed'],
];

export function showPasteFailure(error: unknown): void {
  const code = codeOf(error) ?? messageOf(error);
  console.warn('[board] copied nodes could not be pasted:', code);
  const [, text] = PASTE_FAILURES.find(([pattern]) => pattern.test(code)) ?? [];
  showBoardNotice(text ?? 'canvas:paste.unreachable', { type: 'error' });
}

export function showCutFailure(error: unknown): void {
  console.warn('[board] nodes were not cut:', codeOf(error) ?? messageOf(error));
  showBoardNotice('canvas:cut.onlyCopied', { type: 'warning' });
}

/** Shows a notice if copying the files takes long. Returns the function that hides it. */
export function showWaiting(text: 'canvas:cut.waiting' | 'canvas:paste.waiting'): () => void {
  const timer = setTimeout(() => showBoardNotice(text, { duration: 0 }), NOTICE_DELAY_MS);
  return () => {
    clearTimeout(timer);
    dismissToast(text);
  };
}
