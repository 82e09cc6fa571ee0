/** What the toolbar of a selected picture offers of the AI. */
import {
  Box,
  Columns2,
  Eraser,
  Grid3x3,
  Palette,
  Repeat2,
  Scaling,
  Scissors,
  SwatchBook,
  TextCursorInput,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { showPanel } from '../../board/screen/sidePanel.ts';
import { OpacityButton, PanelButton } from '../../board/toolbar/controls.tsx';
import { IconButton } from '../../ui/index.ts';
import { ModelPanel } from '../models/ModelPanel.tsx';
import { ModelTools } from '../models/ModelTools.tsx';
import { isStoredModel } from '../models/openModel.ts';
import { startRun } from '../run/runs.ts';
import { readGeneration } from '../run/waitingNode.ts';
import { type AiToolId, aiToolOf } from '../tools/tools.ts';
import { isImageToolSourceNode, rewordInDock } from './generateDock.ts';
import { storedSizeOf } from './pictureFacts.ts';
import { placeBeside } from './places.ts';
import { openStage } from './stage.ts';
import { UpscalePanel } from './UpscalePanel.tsx';

/**
 * Chooses the buttons by what is selected. Ghosts get no toolbar, a single stored model gets its
 * own tools, and anything but one suitable picture on a board outside a team gets only the
 * opacity. The full set is left for the remaining case.
 */
export function PictureTools({ items }: { items: readonly SceneItem[] }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const [item] = items;
  // One ghost in the selection is enough to hide the whole toolbar, including the opacity.
  if (items.some(({ node }) => node.data.isGhost === true)) return null;
  // Must come before the picture check below, so that a stored model gets ModelTools whatever that
  // check says about it.
  if (items.length === 1 && item && isStoredModel(item.node)) return <ModelTools node={item.node} />;
  // Also covers an empty selection, where item is undefined. After this line, item is exactly one
  // picture.
  if (items.length !== 1 || !item || !isImageToolSourceNode(item.node) || isTeamBoard(canvas.board.boardId)) {
    return <OpacityButton items={items} />;
  }
  const { node } = item;
  const assetId = String(pictureOf(node).assetId);
  // What is stored on the node about how it was made. It is empty for pictures without such a
  // record, and the buttons to compare, reword and repeat depend on it.
  const made = readGeneration(node.data);
  // Both kinds are shown as tiles instead of being offered for a new texture. Only "texture" is
  // opened with hasSeams set to true; "seamless" passes false.
  const isTexture = made?.tool === 'texture' || made?.tool === 'seamless';
  // Starts a tool with this picture as its source. The call isn't awaited, so the toolbar stays
  // usable while the run starts.
  const run = (tool: AiToolId, settings: PlainRecord) => {
    void startRun({ ...canvas, tool, settings, source: { nodeId: node.id, assetId }, ...placeBeside(canvas, item) });
  };
  // Repeats the run that made this picture, with its stored settings. The place is spread last, so
  // that it wins over anything of the same name in the old record.
  const again = () => {
    // The stored name is plain data from the board. The lookup makes sure that the tool still
    // exists before the name is cast to AiToolId.
    if (made && aiToolOf(made.tool)) {
      void startRun({ ...canvas, ...made, tool: made.tool as AiToolId, ...placeBeside(canvas, item) });
    }
  };
  return (
    <>
      <IconButton icon={Palette} label={t('ai.stylise')} tipSide="top" onClick={() => showPanel('styles')} />
      <PanelButton icon={Scaling} label={t('ai.upscale')}>
        {(close) => (
          <UpscalePanel
            node={node}
            assetId={assetId}
            onRun={(settings) => {
              // The panel closes before the run starts, so a second click can't order the same
              // picture twice.
              close();
              run('upscale', settings);
            }}
          />
        )}
      </PanelButton>
      <IconButton icon={Scissors} label={t('ai.cutOut')} tipSide="top" onClick={() => run('cutOut', {})} />
      <IconButton
        icon={Eraser}
        label={t('ai.erase')}
        tipSide="top"
        onClick={() => openStage({ kind: 'erase', nodeId: node.id, assetId })}
      />
      {isTexture ? (
        <IconButton
          icon={Grid3x3}
          label={t('texture.see')}
          tipSide="top"
          onClick={() => openStage({ kind: 'tiles', nodeId: node.id, assetId, hasSeams: made?.tool === 'texture' })}
        />
      ) : (
        <IconButton
          icon={SwatchBook}
          label={t('ai.texture')}
          tipSide="top"
          onClick={() => openStage({ kind: 'texture', nodeId: node.id, assetId })}
        />
      )}
      <PanelButton icon={Box} label={t('ai.model')}>
        {(close) => (
          <ModelPanel
            assetId={assetId}
            onRun={(settings) => {
              close();
              // The stored size is spread last and therefore wins over a size in the settings of
              // the panel.
              run('model', { ...settings, ...storedSizeOf(node) });
            }}
          />
        )}
      </PanelButton>
      {made?.source && (
        <IconButton
          icon={Columns2}
          label={t('ai.compare')}
          tipSide="top"
          onClick={() =>
            made.source && openStage({ kind: 'compare', beforeAssetId: made.source.assetId, afterAssetId: assetId })
          }
        />
      )}
      {made?.tool === 'create' && (
        <IconButton
          icon={TextCursorInput}
          label={t('ai.reword')}
          tipSide="top"
          onClick={() => rewordInDock(made.settings)}
        />
      )}
      {made && <IconButton icon={Repeat2} label={t('ai.again')} tipSide="top" onClick={again} />}
      <OpacityButton items={items} />
    </>
  );
}

/** Teams pay for theirs in another way. */
function isTeamBoard(boardId: string): boolean {
  // Only the start of the id counts: "teamboard_7" is a team board, but "my_teamboard_7" is not.
  return boardId.startsWith('teamboard_');
}
