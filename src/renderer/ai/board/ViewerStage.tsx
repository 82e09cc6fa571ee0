/** Shows one picture of the board in the whole window, with buttons for the previous and the next one. */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { formatImageEngineLabel } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import { useCanvas, useCanvasState } from '../../board/canvas/CanvasContext.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { type NodePicture, pictureOf, turnedBox } from '../../board/nodes/picture/pictureOf.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { textOf } from '../../locales/index.ts';
import { Button, IconButton, Message, Skeleton, useIsPhone } from '../../ui/index.ts';
import { openToolWith } from '../kit/page/openToolWith.ts';
import { PictureViewer } from '../kit/viewer/PictureViewer.tsx';
import { usePicture } from '../kit/viewer/usePicture.ts';
import { isStoredModel } from '../models/openModel.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { aiToolOf } from '../tools/registry.ts';
import { isImageToolSourceNode } from './generateDock.ts';
import { imageEditRequestSummary } from './imageEditRequestSummary.ts';
import { rotatedSize } from './shownPicture.ts';
import { closeStage, openStage } from './stage.ts';
import styles from './ViewerStage.module.css';

/** The tools that users most often need after a close look. */
const TOOLS = ['detailEdit', 'retouch', 'perspective'];
/**
 * Lets the code below read the asset and the turns without a check when the node is gone.
 */
const NO_PICTURE = { assetId: null, turns: 0 } as const;

/**
 * Keeps no position of its own. The open node comes from the stage, and both the arrow keys and
 * the buttons move on by opening the stage again with another node. Because it follows the scene,
 * a rotation or a deletion by somebody else shows at once.
 */
export function ViewerStage({ nodeId }: { nodeId: string }) {
  const { t } = useTranslation(['aiTools', 'tools']);
  const canvas = useCanvas();
  const { items } = useCanvasState(({ scene }) => scene);
  // Follows the order of the scene, which is also the order of the steps. Stored models are left
  // out.
  const pictures = items.map(({ node }) => node).filter((each) => isImageToolSourceNode(each) && !isStoredModel(each));
  // Is -1 once the picture has been deleted. The next line then gives null, and the view shows a
  // message instead of failing.
  const index = pictures.findIndex(({ id }) => id === nodeId);
  const node = pictures[index] ?? null;
  // Don't use a stored copy with the rotation: people who can only view the board can't store one, and nobody can offline.
  const { assetId, turns } = node ? pictureOf(node) : NO_PICTURE;
  const picture = usePicture(canvas.assets, assetId);
  const isPhone = useIsPhone();
  // The tools need a larger screen.
  const canEdit = !isPhone && canGenerateOn(canvas.board.boardId);

  const step = (by: number) => {
    // Adding the length keeps the number from going below zero at the first picture. With 5
    // pictures, a step back from index 0 gives (0 - 1 + 5) % 5 = 4, the last one, and a step
    // forward from 4 gives 10 % 5 = 0. With no pictures, the result is NaN and nothing opens.
    const next = pictures[(index + by + pictures.length) % pictures.length];
    if (next) openStage(canvas, { kind: 'viewer', nodeId: next.id });
  };
  // Receives the keys from StageFrame. With a single picture, the arrows open the same one again.
  const press = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') step(-1);
    else if (key === 'ArrowRight') step(1);
  };
  // Closes the viewer before the tool opens, so it doesn't stay open over the board. The node was
  // read during rendering, so closing doesn't lose it. Buttons exist only for ids in TOOLS that
  // aiToolOf knows.
  const open = (tool: string) => {
    closeStage(canvas);
    void openToolWith(canvas, node, tool);
  };

  // Null without a node. The label appears only if there is text for it.
  const made = node && formatImageEngineLabel(imageEditRequestSummary(node.data));
  return (
    <StageFrame
      onClose={() => closeStage(canvas)}
      onKey={press}
      title={node ? nodeDisplayTitle(node) : t('viewer.title')}
      tools={
        <>
          {pictures.length > 1 && (
            <span className={styles.steps}>
              <IconButton icon={ChevronLeft} size="sm" label={t('viewer.previous')} onClick={() => step(-1)} />
              {index + 1} / {pictures.length}
              <IconButton icon={ChevronRight} size="sm" label={t('viewer.next')} onClick={() => step(1)} />
            </span>
          )}
          {made && <span className={styles.made}>{made}</span>}
          {canEdit &&
            TOOLS.flatMap((id) => aiToolOf(id) ?? []).map(({ id, label, icon }) => (
              <Button key={id} icon={icon} size="sm" onClick={() => open(id)}>
                {textOf(label)}
              </Button>
            ))}
        </>
      }
    >
      <div className={styles.picture} data-ai-panel="image-viewer">
        {/* Somebody else may delete the picture while it is open. */}
        {(picture === 'missing' || !node) && <Message title={t('tools:ai.sourceMissing')} />}
        {node && !picture && <Skeleton width="100%" height="100%" />}
        {picture instanceof HTMLImageElement && (
          <TurnedPicture key={assetId} picture={picture} turns={turns} label={node ? nodeDisplayTitle(node) : ''} />
        )}
      </div>
    </StageFrame>
  );
}

interface TurnedPictureProps {
  /**
   * Must be loaded already, because its natural size is 0 by 0 until then.
   */
  picture: HTMLImageElement;
  turns: NodePicture['turns'];
  label: string;
}

/** Shows the picture with its rotation on the board. */
function TurnedPicture({ picture, turns, label }: TurnedPictureProps) {
  // The viewer needs the size after the rotation. Otherwise, a picture on its side would be fitted
  // into a box with the wrong proportions.
  const size = rotatedSize({ width: picture.naturalWidth, height: picture.naturalHeight }, turns);
  // Without a rotation, the picture gets no inline style. Otherwise, it is placed from the centre
  // of the box, and turnedBox adds the rest. Its values come last and would replace top and left
  // if it returned them.
  const place = turns ? { top: '50%', left: '50%', ...turnedBox(turns, size) } : undefined;
  return (
    <PictureViewer size={size} label={label}>
      <img src={picture.src} alt="" draggable={false} style={place} />
    </PictureViewer>
  );
}
