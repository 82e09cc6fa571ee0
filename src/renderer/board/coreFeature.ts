/** The node kinds, tools and actions that every board has. */
import { BOARD_ACTIONS } from './actions/boardActions.ts';
import type { BoardFeature } from './features.ts';
import { documentView } from './files/DocumentNode.tsx';
import { linkView } from './links/LinkNode.tsx';
import { drawingView } from './nodes/drawing/DrawingNode.tsx';
import { frameView } from './nodes/frame/FrameNode.tsx';
import { pictureView } from './nodes/picture/PictureNode.tsx';
import { shapeView } from './nodes/shape/ShapeNode.tsx';
import { stickerView } from './nodes/sticker/StickerNode.tsx';
import { tableView } from './nodes/table/TableNode.tsx';
import { textView } from './nodes/text/TextNode.tsx';
import { CORE_SETTINGS } from './toolbar/coreSettings.tsx';
import { CORE_TOOLS } from './tools/coreTools.ts';

export const coreFeature: BoardFeature = {
  id: 'core',
  nodeViews: {
    mediaNode: pictureView,
    referenceNode: pictureView,
    sourceNode: pictureView,
    renderNode: pictureView,
    imageDocNode: pictureView,
    textNode: textView,
    stickerNode: stickerView,
    shapeNode: shapeView,
    drawNode: drawingView,
    tableNode: tableView,
    frameNode: frameView,
    documentFileNode: documentView,
    linkNode: linkView,
  },
  tools: CORE_TOOLS,
  actions: BOARD_ACTIONS,
  settings: CORE_SETTINGS,
};
