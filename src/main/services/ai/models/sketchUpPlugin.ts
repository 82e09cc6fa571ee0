/** Gives the user the extension that imports models into SketchUp. */
import type { ChannelEvent, Desktop } from '../../../../desktop/contract.ts';
import type { SavedPlugin } from '../../../../shared/channels/threed.ts';
import { mainTexts } from '../../../locales/index.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { saveAtomically } from '../../file/saveAtomically.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

/**
 * Copies the bundled extension to a place the user picks. A missing bundle throws, whereas closing
 * the dialog is an ordinary result with `canceled: true`.
 */
export async function saveSketchUpPlugin(
  { sender }: Pick<ChannelEvent, 'sender'>,
  { application, dialogs, windows }: Pick<Desktop, 'application' | 'dialogs' | 'windows'>,
): Promise<SavedPlugin> {
  const texts = mainTexts(application.locale).sketchUpPlugin;
  const plugin = PATHS.PLUGIN_PATH();
  const isThere = await files.exists(plugin);
  console.log('[aiService:download-plugin]', { exists: isThere });
  // Checked before the dialog opens, so that the user is not asked for a place when there is
  // nothing to copy.
  if (!isThere) throw new Error(texts.missing(plugin));
  const filePath = await dialogs.save({
    window: windows.fromPage(sender),
    title: texts.save,
    defaultPath: 'tarvexbrd_bridge.rbz',
    filters: [{ name: 'SketchUp Plugin', extensions: ['rbz'] }],
  });
  if (!filePath) return { saved: false, canceled: true };
  // The folder has to exist before the copy is written into it.
  await files.ensureDir(files.dirname(filePath));
  await saveAtomically(filePath, { copyFrom: plugin });
  return { saved: true, filePath, fileName: files.basename(filePath) };
}
