/** Shows AI edits as layers of a picture on the board, with a panel to change them. */
import { Layers } from 'lucide-react';
import { useEffect } from 'react';
import type { BoardNode } from '../../../shared/board/model.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { BoardFeature } from '../../board/features.ts';
import { togglePanel } from '../../board/screen/sidePanel.ts';
import { isImageDocument, isImageToolSourceNode } from '../board/generateDock.ts';
import { isStoredModel } from '../models/openModel.ts';
import { layeredView } from './LayeredPicture.tsx';
import { LayersPanel } from './LayersPanel.tsx';
import './layerDestination.ts';
import { followLayerRuns } from './layerRuns.ts';
import { followLayerEdits } from './layerSync.ts';

/**
 * Image documents pass `isImageToolSourceNode` too, so they need their own exclusion, just as in
 * `canHaveLayers`.
 */
const hasLayerView = (node: BoardNode) => isImageToolSourceNode(node) && !isImageDocument(node);

export const layersFeature: BoardFeature = {
  id: 'layers',
  texts: ['layers'],
  // `hasLayerView` doesn't look for stored models, so they are ruled out here.
  viewOf: (node) => (hasLayerView(node) && !isStoredModel(node) ? layeredView : null),
  actions: [
    {
      id: 'layers',
      group: 'ai',
      section: 'tools:ai.sections.layers',
      icon: Layers,
      label: 'layers:action',
      // Needs exactly one selected item: with none, `item` is undefined, and with two, `others`
      // has one entry.
      visible: ({ items: [item, ...others] }) => item !== undefined && !others.length && hasLayerView(item.node),
      run: () => togglePanel('layers'),
    },
  ],
  Overlay: LayerFollower,
  SidePanel: LayersPanel,
};

/**
 * Renders nothing. It exists so that both followers run as long as the overlay is mounted.
 */
function LayerFollower() {
  const { board } = useCanvas();
  // Starts again when `board` changes. A function returned by the follower is its cleanup, which
  // React calls before the next start.
  useEffect(() => followLayerEdits(board), [board]);
  useEffect(followLayerRuns, []);
  return null;
}
