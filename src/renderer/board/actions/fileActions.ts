/** Extra actions for documents, links and frames. */
import { Download, RefreshCw } from 'lucide-react';
import { showBoardNotice } from '../canvas/notices.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { downloadDocument } from '../files/documentActions.ts';
import { documentOf } from '../files/documentNode.ts';
import { openFrameExport } from '../frames/frameExportState.ts';
import { fillLinkCard } from '../links/linkCards.ts';
import type { ActionContext, BoardAction } from './boardAction.ts';

/**
 * Builds a condition for exactly one selected node of the right kind. The length test also rules
 * out an empty selection, for which `every` would be true. Selected strokes and edges are ignored.
 */
const isOnly = (isMeant: (item: SceneItem) => boolean) => (context: ActionContext) =>
  context.items.length === 1 && context.items.every(isMeant);

export const FILE_ACTIONS: readonly BoardAction[] = [
  {
    id: 'downloadDocument',
    group: 'file',
    icon: Download,
    label: 'canvas:boardDocument.download',
    visible: isOnly(({ node }) => documentOf(node) !== null),
    // Nothing here asks for `editable`, so documents can be downloaded from a board that is only
    // viewed.
    run: ({ canvas, items: [item] }) => item && void downloadDocument(canvas, item.node),
  },
  {
    id: 'refreshLink',
    group: 'edit',
    icon: RefreshCw,
    label: 'canvas:link.refresh',
    visible: isOnly(({ node }) => node.type === 'linkNode'),
    enabled: ({ editable }) => editable,
    // Waits for the result, because only then is it known whether the card was filled. A falsy
    // result shows the warning.
    run: async ({ canvas, items: [item] }) => {
      if (item && !(await fillLinkCard(canvas, item.id)))
        showBoardNotice('canvas:link.unavailable', { type: 'warning' });
    },
  },
  {
    id: 'exportFrames',
    group: 'file',
    icon: Download,
    label: 'canvas:frameExport.action',
    // A single node of another type hides this entry.
    visible: ({ items }) => items.length > 0 && items.every(({ node }) => node.type === 'frameNode'),
    // Passes a copy, because the context's list is read-only.
    run: ({ canvas, items }) => openFrameExport(canvas, [...items]),
  },
  {
    id: 'exportAllFrames',
    group: 'board',
    icon: Download,
    label: 'canvas:frameExport.all',
    shortcut: 'Mod+P',
    // Without a list of frames, the export isn't limited to the selection.
    run: ({ canvas }) => openFrameExport(canvas),
  },
];
