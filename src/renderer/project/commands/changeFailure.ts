/** Explains to the user why a change of projects or boards failed. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { syncSupabaseProjects } from '../index.ts';

export type ChangeFailure =
  | 'changedMeanwhile'
  | 'notAllowed'
  | 'storageFull'
  | 'stillSaving'
  | 'slidesUnsent'
  | 'signInAgain'
  | 'updateNeeded'
  | 'offline'
  | 'unknown';

/** The first matching pattern decides. */
const FAILURES: readonly [RegExp, ChangeFailure][] = [
  [/^(markup|drawing)_(?!server_(timeout|unavailable)$)/, 'slidesUnsent'],
  [/^(app_update_required|upgrade_required)$/, 'updateNeeded'],
  [/_(stale|tombstoned|missing|not_found|taken|catalog_changed)$|^board_scope_mismatch$/, 'changedMeanwhile'],
  [/_(read_only|forbidden|denied|not_allowed)$|^42501$|permission denied|row-level security/i, 'notAllowed'],
  [/storage_full|quota_exceeded|storage_limit/, 'storageFull'],
  [/^board_move_body_not_saved$|_(save|write|sync)_pending$/, 'stillSaving'],
  [/^(auth_required|not_authenticated|auth_session_expired|PGRST301)$|jwt expired/i, 'signInAgain'],
  [
    /^project_not_saved_online$|_(offline|unavailable|timeout|unconfirmed|transport_failed|request_failed)$|^project_remote_read_failed$|fetch failed|network|timed? ?out|econn|socket/i,
    'offline',
  ],
];

/** Checks the code first, because the message may be an English sentence from the server. */
export function changeFailureOf(error: unknown): ChangeFailure {
  const reasons = [codeOf(error) ?? '', messageOf(error)];
  for (const reason of reasons) {
    const known = FAILURES.find(([pattern]) => pattern.test(reason));
    if (known) return known[1];
  }
  return 'unknown';
}

/** Retrying would fail again. */
const FINAL: readonly ChangeFailure[] = ['notAllowed', 'updateNeeded'];

/** Pass `retry` so that the user can repeat the change. Otherwise, a name that was typed would be lost. */
export async function showChangeFailure(
  title: string,
  error: unknown,
  { replaceKey = 'project-change', retry }: { replaceKey?: string; retry?: () => unknown } = {},
): Promise<void> {
  const failure = changeFailureOf(error);
  const code = codeOf(error) ?? messageOf(error).slice(0, 120);
  const isRetryable = retry && !FINAL.includes(failure);
  const toast = {
    title,
    replaceKey,
    ...(isRetryable && {
      duration: 0,
      actions: [{ label: i18n.t('common:actions.retry'), onClick: () => void retry() }],
    }),
  };
  if (failure !== 'changedMeanwhile') {
    addToast({ ...toast, type: 'error', message: i18n.t(`common:changeFailures.${failure}`, { code }) });
    return;
  }
  void syncSupabaseProjects();
  await i18n.loadNamespaces('tools');
  addToast({ ...toast, type: 'warning', message: i18n.t('tools:project.moveStateChanged', { code }) });
}
