import { useEffect } from 'react';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { followCopiedDocuments } from '../document/copiedDocuments.ts';
import { PsdDialog } from './PsdDialog.tsx';

export function EditorOverlay() {
  const { board } = useCanvas();
  useEffect(() => followCopiedDocuments(board), [board]);
  return <PsdDialog />;
}
