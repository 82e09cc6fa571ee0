import { useState } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { completeStyle } from '../kit/presets/presetGroups.ts';
import type { StylizeSettings } from '../tools/stylize.ts';
import { runTool } from './runTool.ts';

/**
 * Applies a style to a picture of the board. Disable the buttons while `startingId` is the id of a style: its prompt is
 * still being loaded, and a second click would start a second paid run.
 */
export function useStyleRun(canvas: BoardCanvasCore) {
  const [startingId, setStartingId] = useState<string | null>(null);

  async function applyStyle({ id }: SceneItem, settings: StylizeSettings): Promise<void> {
    if (!settings.style) return;
    setStartingId(settings.style.id);
    try {
      const { style: chosen } = settings;
      // If the board was closed while the prompt is loading, the result would be on no board.
      await finishOnBoard(canvas, async () => {
        const style = await completeStyle(chosen);
        // The picture may have been changed or deleted meanwhile.
        const item = canvas.state.getState().scene.byId.get(id);
        if (item) runTool(canvas, item, 'stylise', { ...settings, style });
      });
    } catch (error) {
      console.warn('[ai] a style could not be read:', messageOf(error));
      addToast({ type: 'error', message: textOf('aiTools:presets.failed') });
    }
    setStartingId(null);
  }

  return { startingId, applyStyle };
}
