/*
 * Puts the model viewer into a stage with the model's name as its title, and adds a button that
 * turns the current view into a picture on the board. `ModelView` hands its scene to `tools` once
 * the model is shown, so the button can't appear before there is something to draw. The scene
 * renders the still, which becomes a PNG file and is placed beside the node.
 */
import { ImageDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useBoardView, useCanvas } from '../../board/canvas/CanvasContext.ts';
import { addPicturesBeside } from '../../board/clipboard/addPicturesBeside.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { addToast, Button } from '../../ui/index.ts';
import { closeStage } from '../board/stage.ts';
import { ModelView } from './ModelView.tsx';
import type { ModelScene } from './modelScene.ts';

interface ModelStageProps {
  nodeId: string;
  assetId: string;
  /**
   * Passed on to the viewer, which offers only the model's own format when this is null.
   */
  jobId: string | null;
  name: string;
}

const STILL_SIDE = 2048;

/** Shows a 3D model of the board. Views of it can be added to the board as pictures. */
export function ModelStage({ nodeId, assetId, jobId, name }: ModelStageProps) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  // The button adds to the board, so it is left out where the board can't be edited.
  const isEditable = useBoardView(({ editable }) => editable);
  const [isPutting, setPutting] = useState(false);

  async function putStill(from: ModelScene): Promise<void> {
    setPutting(true);
    try {
      const picture = new File([await from.still(STILL_SIDE)], `${name}.png`, { type: 'image/png' });
      // A falsy result shows no message at all; the error toast is reserved for what throws.
      if (await addPicturesBeside(canvas, nodeId, [picture])) {
        addToast({ type: 'success', message: t('threed.stillPut') });
      }
    } catch (error) {
      console.warn('[ai] a still could not be made:', messageOf(error));
      addToast({ type: 'error', message: t('threed.stillFailed') });
    }
    // Errors end in the `catch`, so the button stops being busy after a failure too and can be
    // used again.
    setPutting(false);
  }

  return (
    <StageFrame onClose={() => closeStage(canvas)} title={name}>
      <ModelView
        model={{ assetId, boardId: canvas.board.boardId, name, jobId }}
        tools={(scene) =>
          isEditable && (
            <Button size="sm" icon={ImageDown} busy={isPutting} onClick={() => void putStill(scene)}>
              {t('threed.putStill')}
            </Button>
          )
        }
      />
    </StageFrame>
  );
}
