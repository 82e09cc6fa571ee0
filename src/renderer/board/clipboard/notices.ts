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

const CUT_FAILURES: typeof PASTE_FAILURES = [
  [/^board_cut_replaced$/, 'canvas:cut.replaced'],
  [/^board_cut_changed$/, 'canvas:cut.changed'],
  [/^board_read_only$|^board_not_found$|_forbidden$/, 'canvas:cut.notAllowed'],
];

export function showPasteFailure(error: unknown): void {
  const text = explain(error, PASTE_FAILURES, 'canvas:paste.unreachable');
  showBoardNotice(text, { type: 'error' });
}

export function showCutFailure(error: unknown): void {
  const text = explain(error, CUT_FAILURES, 'canvas:cut.onlyCopied');
  showBoardNotice(text, { type: 'warning' });
}

function explain(error: unknown, failures: typeof PASTE_FAILURES, otherwise: TextKey): TextKey {
  const code = codeOf(error) ?? messageOf(error);
  console.warn('[board] nodes were not cut or pasted:', code);
  const [, text] = failures.find(([pattern]) => pattern.test(code)) ?? [];
  return text ?? otherwise;
}

/** Shows a notice if copying the files takes long. Returns the function that hides it. */
export function showWaiting(text: 'canvas:cut.waiting' | 'canvas:paste.waiting'): () => void {
  const timer = setTimeout(() => showBoardNotice(text, { duration: 0 }), NOTICE_DELAY_MS);
  return () => {
    clearTimeout(timer);
    dismissToast(text);
  };
}
