/** Gives the user the extension that imports models into SketchUp. */
import type { ChannelEvent } from '../../../../desktop/contract.ts';
import type { SavedPlugin } from '../../../../shared/channels/threed.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import type { DialogHost } from '../../file/downloadSaveService.ts';
import { saveAtomically } from '../../file/saveAtomically.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

export async function saveSketchUpPlugin(
  { sender }: Pick<ChannelEvent, 'sender'>,
  { dialogs, windows }: DialogHost,
): Promise<SavedPlugin> {
  const plugin = PATHS.PLUGIN_PATH();
  const isThere = await files.exists(plugin);
  console.log('[aiService:download-plugin]', { exists: isThere });
  if (!isThere) throw new Error(`플러그인 파일을 찾을 수 없습니다: ${plugin}`);
  const filePath = await dialogs.save({
    window: windows.fromPage(sender),
    title: 'tarvexbrd SketchUp 플러그인 저장',
    defaultPath: 'tarvexbrd_bridge.rbz',
    filters: [{ name: 'SketchUp Plugin', extensions: ['rbz'] }],
  });
  if (!filePath) return { saved: false, canceled: true };
  await files.ensureDir(files.dirname(filePath));
  await saveAtomically(filePath, { copyFrom: plugin });
  return { saved: true, filePath, fileName: files.basename(filePath) };
}
