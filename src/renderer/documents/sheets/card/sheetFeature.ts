import { Table2 } from 'lucide-react';
import type { BoardFeature } from '../../../board/features.ts';
import { chooseSheet, SheetLayer } from './SheetLayer.tsx';
import { sheetView } from './SheetNode.tsx';

/** Shows sheets on a board as cards that open them. */
export const sheetFeature: BoardFeature = {
  id: 'sheets',
  texts: ['sheets'],
  nodeViews: { sheetNode: sheetView },
  tools: [{ id: 'sheet', label: 'sheets:tool', icon: Table2, group: 'insert', run: chooseSheet }],
  Overlay: SheetLayer,
};
