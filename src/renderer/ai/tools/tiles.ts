/** Arranges a texture as tiles. The window draws the picture, so this needs no server. */
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { normalizeTilePatternSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { encodeTiles } from '../tiles/tilePreview.ts';
import { type Restore, refusalOf, requireSource, type SubmitTool } from './tool.ts';

export const submitTiles: SubmitTool = async ({ request, settings: saved, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const settings = normalizeTilePatternSettings(saved);
  const { outputSize: side } = settings;
  let resultDataUrl: string;
  try {
    const file = await readPictureFile(assets, assetId);
    resultDataUrl = await encodeTiles({ texture: { assetId, file }, settings });
  } catch (error) {
    return refusalOf(error);
  }
  const answer = await invoke('tile-manager:submit', {
    ...request,
    request: {
      version: 'tile-manager-v1',
      boardId: request.boardId,
      source: { assetId, nodeId, historyId: textOf(saved.sourceHistoryId) || null },
      settings,
      output: { width: side, height: side, mime: 'image/png' },
    },
    resultDataUrl,
  });
  return answer.success ? { success: true, jobId: request.jobId, status: 'success', serverBacked: true } : answer;
};

export const restoreTiles: Restore = ({ options }) => ({
  ...normalizeTilePatternSettings(recordOf(options).settings),
  sourceHistoryId: textOf(options.sourceHistoryId) || null,
});
