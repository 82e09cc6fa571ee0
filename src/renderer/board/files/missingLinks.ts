import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

/**
 * Tells the user why images of an office file are missing: linked content is never loaded, because a link can lead to
 * any file on this computer.
 */
export async function showMissingLinks(name: string, { isEditing = false } = {}): Promise<void> {
  await i18n.loadNamespaces('canvas');
  addToast({
    type: 'warning',
    title: i18n.t('canvas:missingLinks.title', { name }),
    message: i18n.t(isEditing ? 'canvas:missingLinks.editing' : 'canvas:missingLinks.embed'),
    duration: 0,
    replaceKey: `missing-links-${name}`,
  });
}
