/** The actions for a selected 3D model. */
import { Download, Rotate3d, SlidersHorizontal } from 'lucide-react';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { ActionContext, BoardAction } from '../../board/actions/boardAction.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { canReopen, reopenResult } from '../kit/page/openTool.ts';
import { saveModel } from './modelExport.ts';
import { isStoredModel, modelJobIdOf, openModel } from './openModel.ts';

/**
 * True for exactly one selected item that is a stored model. An empty selection gives an undefined
 * `item`, and a second item ends up in `others`.
 */
const isModel = ({ items: [item, ...others] }: ActionContext) =>
  item !== undefined && !others.length && isStoredModel(item.node);

/**
 * Each `run` takes the first item, which is enough because `visible` has already limited the
 * selection to one. The `item &&` checks cover the empty case that the type allows.
 */
export const MODEL_ACTIONS: readonly BoardAction[] = [
  {
    id: 'openModel',
    group: 'file',
    icon: Rotate3d,
    label: 'tools:threed.open',
    visible: isModel,
    run: ({ canvas, items: [item] }) => item && openModel(canvas, item.node),
  },
  {
    id: 'modelSettings',
    group: 'file',
    icon: SlidersHorizontal,
    label: 'aiTools:result.settings',
    // `isModel` comes first, because `every` alone would also be true for an empty selection.
    visible: (context) => isModel(context) && context.items.every(({ node }) => canReopen(node)),
    run: ({ canvas, items: [item] }) => item && void reopenResult(canvas.board.boardId, item.node),
  },
  {
    id: 'downloadModel',
    group: 'file',
    icon: Download,
    label: 'tools:threed.download',
    visible: isModel,
    // No format is passed, so `saveModel` keeps the file's own format and starts no conversion. It
    // also handles its own errors, so the promise can be ignored.
    run: ({ canvas, items: [item] }) =>
      item &&
      void saveModel({
        assetId: textOf(item.node.data.assetId),
        boardId: canvas.board.boardId,
        name: nodeDisplayTitle(item.node),
        jobId: modelJobIdOf(item.node),
      }),
  },
];
