/** The AI actions for a selected picture: the tools with a toolbar entry, and actions for AI results. */
import { Columns2, Repeat2, SlidersHorizontal, TextCursorInput } from 'lucide-react';
import type { ActionContext, BoardAction } from '../../board/actions/boardAction.ts';
import { withFinalPicture } from '../../board/nodes/picture/finalPicture.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { canReopen, reopenResult } from '../kit/page/openTool.ts';
import { isStoredModel } from '../models/openModel.ts';
import { startRun } from '../run/runs.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { type Generation, readGeneration } from '../run/waitingNode.ts';
import {
  type AiTool,
  aiToolOf,
  type SelectedPicture,
  type ToolbarEntry,
  type ToolbarGroup,
} from '../tools/registry.ts';
import { isImageToolSourceNode, reusePromptInDock } from './generateDock.ts';
import { placeBeside } from './places.ts';
import { openStage } from './stage.ts';

const SECTIONS = {
  change: 'tools:ai.sections.change',
  adjust: 'tools:ai.sections.adjust',
  make: 'tools:ai.sections.make',
  result: 'tools:ai.sections.result',
} as const satisfies Record<ToolbarGroup, BoardAction['section']>;

type ResultAction = Pick<ToolbarEntry, 'isFor' | 'run'> & Pick<BoardAction, 'id' | 'icon' | 'label'>;

/** The actions for pictures that were made by the AI. */
const RESULT: readonly ResultAction[] = [
  {
    id: 'ai-compare',
    icon: Columns2,
    label: 'tools:ai.compare',
    isFor: ({ made }) => Boolean(made?.source),
    run: ({ canvas, assetId, made }) =>
      made?.source &&
      openStage(canvas, {
        kind: 'compare',
        beforeAssetId: made.source.assetId,
        afterAssetId: assetId,
        toolId: made.tool,
      }),
  },
  {
    id: 'ai-reword',
    icon: TextCursorInput,
    label: 'tools:ai.reword',
    isFor: ({ made }) => made?.tool === 'create',
    run: ({ canvas, made }) => made && reusePromptInDock(made.settings, canvas.board.boardId),
  },
  {
    id: 'ai-settings',
    icon: SlidersHorizontal,
    label: 'aiTools:result.settings',
    isFor: ({ made, item }) => made?.tool !== 'create' && canReopen(item.node),
    run: ({ canvas, item }) => void reopenResult(canvas.board.boardId, item.node),
  },
  {
    id: 'ai-again',
    icon: Repeat2,
    label: 'tools:ai.again',
    isFor: ({ made }) => made !== null && canRepeat(made),
    run: ({ canvas, item, made }) =>
      made && void startRun({ ...made, assets: canvas.assets, destination: placeBeside(canvas, item) }),
  },
];

function canRepeat({ tool, settings }: Generation): boolean {
  const { submit, canRepeat: isPossible } = aiToolOf(tool) ?? {};
  return submit !== undefined && (isPossible?.(settings) ?? true);
}

export function pictureActions(tools: readonly AiTool[]): readonly BoardAction[] {
  const fromTools = (wanted: ToolbarGroup) =>
    tools.flatMap(({ id, icon, label, toolbar, isAllowedOn }) => {
      if (toolbar?.group !== wanted) return [];
      const action = { ...toolbar, id: `ai-${id}`, icon, label: toolbar.label ?? label };
      return [asBoardAction(action, SECTIONS[wanted], isAllowedOn)];
    });
  return [
    ...fromTools('change'),
    ...fromTools('adjust'),
    ...fromTools('make'),
    ...fromTools('result'),
    ...RESULT.map((action) => asBoardAction(action, SECTIONS.result)),
  ];
}

function asBoardAction(
  { id, icon, label, isFor, run }: ResultAction,
  section: NonNullable<BoardAction['section']>,
  isAllowedOn?: AiTool['isAllowedOn'],
): BoardAction {
  return {
    id,
    icon,
    label,
    group: 'ai',
    section,
    visible(context) {
      const picture = selectedPicture(context);
      return picture !== null && (isAllowedOn?.(picture.canvas.board.boardId) ?? true) && (isFor?.(picture) ?? true);
    },
    run(context) {
      const [selected] = context.items;
      if (!selected) return;
      withFinalPicture(context.canvas, selected, (item) => {
        const picture = selectedPicture({ ...context, items: [item] });
        if (picture) run(picture);
      });
    },
  };
}

function selectedPicture({ canvas, items, editable }: ActionContext): SelectedPicture | null {
  const [item] = items;
  if (!editable || items.length !== 1 || !item || !canGenerateOn(canvas.board.boardId)) return null;
  if (!isImageToolSourceNode(item.node) || isStoredModel(item.node)) return null;
  return { canvas, item, assetId: String(pictureOf(item.node).assetId), made: readGeneration(item.node.data) };
}
