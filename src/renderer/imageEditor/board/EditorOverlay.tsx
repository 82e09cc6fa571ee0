import { useEffect } from 'react';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { followCopiedDocuments } from '../document/copiedDocuments.ts';
import { PsdDialog } from './PsdDialog.tsx';
import { useSavedNode } from './savedNode.ts';

export function EditorOverlay() {
  const { board } = useCanvas();
  useEffect(() => followCopiedDocuments(board), [board]);
  useSavedNode();
  return <PsdDialog />;
}
