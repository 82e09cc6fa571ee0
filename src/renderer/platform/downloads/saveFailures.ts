import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

const CAUSES: Readonly<Record<string, TextKey>> = {
  ENOSPC: 'activity:failures.diskSpace',
  EDQUOT: 'activity:failures.diskSpace',
  EACCES: 'activity:download.notWritable',
  EPERM: 'activity:download.notWritable',
  EBUSY: 'activity:download.notWritable',
  EROFS: 'activity:download.notWritable',
};

/** If the chosen place caused the failure, this tells the user and returns true. */
export async function showSaveFailure(error: unknown): Promise<boolean> {
  const cause = CAUSES[codeOf(error) ?? messageOf(error)];
  if (!cause) return false;
  await i18n.loadNamespaces('activity');
  addToast({ type: 'error', message: textOf(cause), replaceKey: 'save-failure' });
  return true;
}
