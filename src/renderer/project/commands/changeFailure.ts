/** The words for a change of projects and boards that did not come about. */
import { codeOf } from '../../../shared/errors/codedError.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { syncSupabaseProjects } from '../index.ts';

/** The server was there, and holds something else by now than the window shows. */
const CHANGED_MEANWHILE = /_(stale|not_found|tombstoned|missing)$|^board_scope_mismatch$/;

export async function tellChangeFailure(title: string, error: unknown): Promise<void> {
  const replaceKey = 'project-change';
  const code = codeOf(error) ?? '';
  if (!CHANGED_MEANWHILE.test(code)) {
    addToast({ type: 'error', title, message: i18n.t('common:boardList.offlineHint'), replaceKey });
    return;
  }
  void syncSupabaseProjects();
  await i18n.loadNamespaces('tools');
  addToast({ type: 'warning', title, message: i18n.t('tools:project.moveStateChanged', { code }), replaceKey });
}
