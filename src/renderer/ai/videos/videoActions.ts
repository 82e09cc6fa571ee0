/** The actions for a selected video. */
import { Download, Pause, Play, SlidersHorizontal } from 'lucide-react';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { ActionContext, BoardAction } from '../../board/actions/boardAction.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { canReopen, reopenResult } from '../kit/page/openTool.ts';
import { saveVideo } from './saveVideo.ts';
import { isPlaying, isStoredVideo, togglePlaying } from './videoNodes.ts';

/**
 * Returns null for an empty selection, for several items, and for a single item that isn't a
 * stored video.
 */
function onlyVideo({ items: [item, ...others] }: ActionContext): SceneItem | null {
  return item && !others.length && isStoredVideo(item.node) ? item : null;
}

/**
 * Builds an action that applies to exactly one stored video. `isFor` narrows down when it is
 * visible; without it, any such video will do.
 */
const action = (
  { id, icon, label }: Pick<BoardAction, 'id' | 'icon' | 'label'>,
  { isFor, run }: { isFor?: (item: SceneItem) => boolean; run: (item: SceneItem, context: ActionContext) => void },
): BoardAction => ({
  id,
  group: 'file',
  icon,
  label,
  visible(context) {
    const item = onlyVideo(context);
    return item !== null && (isFor?.(item) ?? true);
  },
  // Looks up the video again from the context it is given, and does nothing if that no longer
  // holds exactly one. `isFor` isn't consulted here.
  run(context) {
    const item = onlyVideo(context);
    if (item) run(item, context);
  },
});

/**
 * Play and stop both call `togglePlaying`. Their `isFor` conditions are opposites, so one selected
 * video shows one of the two, never both.
 */
export const VIDEO_ACTIONS: readonly BoardAction[] = [
  action(
    { id: 'playVideo', icon: Play, label: 'video:player.play' },
    { isFor: ({ id }) => !isPlaying(id), run: ({ id }) => togglePlaying(id) },
  ),
  action(
    { id: 'stopVideo', icon: Pause, label: 'video:player.pause' },
    { isFor: ({ id }) => isPlaying(id), run: ({ id }) => togglePlaying(id) },
  ),
  action(
    { id: 'videoSettings', icon: SlidersHorizontal, label: 'aiTools:result.settings' },
    {
      isFor: ({ node }) => canReopen(node),
      run: ({ node }, { canvas }) => void reopenResult(canvas.board.boardId, node),
    },
  ),
  action(
    { id: 'saveVideo', icon: Download, label: 'video:save' },
    {
      // `saveVideo` handles its own failures with a toast, so the promise can be dropped. It uses
      // the board id for videos that the user doesn't own.
      run: ({ node }, { canvas }) =>
        void saveVideo({
          assetId: textOf(node.data.assetId),
          boardId: canvas.board.boardId,
          name: nodeDisplayTitle(node),
        }),
    },
  ),
];
