/** The AI features of the board: the dock for new pictures, the tools for a selected picture, and the placeholders. */
import { Sparkles } from 'lucide-react';
import type { BoardNode } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { BoardFeature } from '../../board/features.ts';
import type { NodeView, NodeViewProps } from '../../board/nodes/nodeView.ts';
import { pictureView } from '../../board/nodes/picture/PictureNode.tsx';
import { AI_TOOLS } from '../allTools.ts';
import { HistoryPanel } from '../history/HistoryPanel.tsx';
import { MODEL_ACTIONS } from '../models/modelActions.ts';
import { isStoredModel, openModel } from '../models/openModel.ts';
import { RETOUCH_ACTIONS } from '../retouch/retouchActions.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { readWaiting } from '../run/waitingNode.ts';
import { videoView } from '../videos/VideoNode.tsx';
import { VIDEO_ACTIONS } from '../videos/videoActions.ts';
import { isStoredVideo } from '../videos/videoNodes.ts';
import { GenerateDock } from './dock/GenerateDock.tsx';
import { openOrFocusDock } from './generateDock.ts';
import { pictureActions } from './pictureActions.ts';
import { StageLayer } from './StageLayer.tsx';
import { StylePanel } from './StylePanel.tsx';
import { ResultFinder } from './showOnBoard.ts';
import { WaitingPicture } from './WaitingPicture.tsx';

const waitingView: NodeView = { ...pictureView, View: WaitingNode };
const modelView: NodeView = { ...pictureView, open: (canvas, { node }) => openModel(canvas, node) };

export const aiFeature: BoardFeature = {
  id: 'ai',
  texts: ['tools', 'aiTools', 'video'],
  viewOf(node) {
    if (readWaiting(node)) return waitingView;
    if (isStoredVideo(node)) return videoView;
    return isPictureOfModel(node) ? modelView : null;
  },
  tools: [
    {
      id: 'generate',
      label: 'canvas:tools.generate',
      icon: Sparkles,
      group: 'ai',
      shortcut: 'G',
      run: openOrFocusDock,
      isAllowed: ({ board }) => canGenerateOn(board.boardId),
    },
  ],
  actions: [...pictureActions(AI_TOOLS), ...RETOUCH_ACTIONS, ...MODEL_ACTIONS, ...VIDEO_ACTIONS],
  Overlay: () => (
    <>
      <GenerateDock />
      <StageLayer />
      <ResultFinder />
    </>
  ),
  SidePanel: ({ canvas }) => (
    <>
      <StylePanel canvas={canvas} />
      <HistoryPanel canvas={canvas} />
    </>
  ),
};

function isPictureOfModel(node: BoardNode): boolean {
  return node.type === 'mediaNode' && isStoredModel(node);
}

function WaitingNode({ node }: NodeViewProps) {
  const canvas = useCanvas();
  const waiting = readWaiting(node);
  return waiting && <WaitingPicture node={node} waiting={waiting} place={canvas} />;
}
