/** What the AI offers for one selected picture. */
import {
  Box,
  Columns2,
  Eraser,
  Grid3x3,
  ImageMinus,
  Palette,
  Repeat2,
  Scaling,
  SwatchBook,
  TextCursorInput,
} from 'lucide-react';
import type { ActionContext, BoardAction } from '../../board/actions/boardAction.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { showPanel } from '../../board/screen/sidePanel.ts';
import { askForSettings } from '../../board/toolbar/actionSettings.ts';
import { ModelPanel } from '../models/ModelPanel.tsx';
import { isStoredModel } from '../models/openModel.ts';
import { startRun } from '../run/runs.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { type Generation, readGeneration } from '../run/waitingNode.ts';
import { type AiToolId, aiToolOf } from '../tools/tools.ts';
import { isImageToolSourceNode, rewordInDock } from './generateDock.ts';
import { placeBeside } from './places.ts';
import { runTool } from './runTool.ts';
import { withShownPicture } from './shownPicture.ts';
import { openStage, type Stage } from './stage.ts';
import { UpscalePanel } from './UpscalePanel.tsx';

/** The picture that a tool starts from. */
interface Source {
  canvas: BoardCanvasCore;
  item: SceneItem;
  assetId: string;
  /** How the picture was made, if the AI made it. */
  made: Generation | null;
}

type PictureAction = Omit<BoardAction, 'group' | 'visible' | 'run'> & {
  isFor?: (source: Source) => boolean;
  run: (source: Source) => void;
};

const isTexture = ({ made }: Source) => made?.tool === 'texture' || made?.tool === 'seamless';

const CHANGE: readonly PictureAction[] = [
  { id: 'ai-stylise', icon: Palette, label: 'tools:ai.stylise', run: () => showPanel('styles') },
  { id: 'ai-upscale', icon: Scaling, label: 'tools:ai.upscale', run: askForSettings(UpscalePanel) },
  {
    id: 'ai-cutOut',
    icon: ImageMinus,
    label: 'tools:ai.cutOut',
    run: ({ canvas, item }) => runTool(canvas, item, 'cutOut'),
  },
  {
    id: 'ai-erase',
    icon: Eraser,
    label: 'tools:ai.erase',
    run: (source) => openWithPicture(source, (picture) => ({ kind: 'erase', ...picture })),
  },
];

const MAKE: readonly PictureAction[] = [
  {
    id: 'ai-texture',
    icon: SwatchBook,
    label: 'tools:ai.texture',
    isFor: (source) => !isTexture(source),
    run: (source) => openWithPicture(source, (picture) => ({ kind: 'texture', ...picture })),
  },
  {
    id: 'ai-tiles',
    icon: Grid3x3,
    label: 'tools:texture.see',
    isFor: isTexture,
    run: (source) =>
      openWithPicture(source, (picture) => ({ kind: 'tiles', ...picture, hasSeams: source.made?.tool === 'texture' })),
  },
  { id: 'ai-model', icon: Box, label: 'tools:ai.model', run: askForSettings(ModelPanel) },
];

/** For pictures that the AI made. */
const RESULT: readonly PictureAction[] = [
  {
    id: 'ai-compare',
    icon: Columns2,
    label: 'tools:ai.compare',
    isFor: ({ made }) => Boolean(made?.source),
    run: ({ assetId, made }) =>
      made?.source && openStage({ kind: 'compare', beforeAssetId: made.source.assetId, afterAssetId: assetId }),
  },
  {
    id: 'ai-reword',
    icon: TextCursorInput,
    label: 'tools:ai.reword',
    isFor: ({ made }) => made?.tool === 'create',
    run: ({ made }) => made && rewordInDock(made.settings),
  },
  {
    id: 'ai-again',
    icon: Repeat2,
    label: 'tools:ai.again',
    isFor: ({ made }) => made !== null && aiToolOf(made.tool) !== null,
    run: ({ canvas, item, made }) =>
      made && void startRun({ ...canvas, ...made, tool: made.tool as AiToolId, ...placeBeside(canvas, item) }),
  },
];

export const PICTURE_ACTIONS: readonly BoardAction[] = [
  ...CHANGE.map((action) => asBoardAction(action, 'tools:ai.sections.change')),
  ...MAKE.map((action) => asBoardAction(action, 'tools:ai.sections.make')),
  ...RESULT.map((action) => asBoardAction(action, 'tools:ai.sections.result')),
];

function asBoardAction({ isFor, run, ...action }: PictureAction, section: BoardAction['section']): BoardAction {
  return {
    ...action,
    group: 'ai',
    ...(section && { section }),
    visible(context) {
      const source = sourceOf(context);
      return source !== null && (isFor?.(source) ?? true);
    },
    run(context) {
      const source = sourceOf(context);
      if (source) run(source);
    },
  };
}

function openWithPicture(
  { canvas, item }: Source,
  stageOf: (picture: { nodeId: string; assetId: string }) => Stage,
): void {
  void withShownPicture(canvas.assets, item.node, (assetId) => openStage(stageOf({ nodeId: item.id, assetId })));
}

function sourceOf({ canvas, items, editable }: ActionContext): Source | null {
  const [item] = items;
  if (!editable || items.length !== 1 || !item || !canGenerateOn(canvas.board.boardId)) return null;
  if (!isImageToolSourceNode(item.node) || isStoredModel(item.node)) return null;
  return { canvas, item, assetId: String(pictureOf(item.node).assetId), made: readGeneration(item.node.data) };
}
