import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n, textOf } from '../../locales/index.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { addToast } from '../../ui/index.ts';

interface SavedVideo {
  assetId: string;
  /** The board that shows the video. It grants access to videos of other users. */
  boardId: ProjectId | null;
  name: string;
}

/**
 * Saves the video at a place that the user chooses. The main process copies the file, so that it needs no memory in the
 * window.
 */
export async function saveVideo({ assetId, boardId, name }: SavedVideo): Promise<void> {
  try {
    const isOwn = !boardId || (await invokeMain('asset:exists', { assetId }));
    const saved = await saveDownload({
      source: { assetId, ...(!isOwn && { sharedBoardId: boardId }) },
      defaultName: /\.(mp4|mov|webm)$/i.test(name) ? name : `${name}.mp4`,
      mimeType: 'video/mp4',
    });
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[ai] a video could not be saved:', codeOf(error) ?? messageOf(error));
    await i18n.loadNamespaces('video');
    addToast({ type: 'error', message: textOf('video:notSaved') });
  }
}
