import { FileText } from 'lucide-react';
import type { BoardFeature } from '../../../board/features.ts';
import { placesNode } from '../../../board/gestures/placeGesture.ts';
import { noteView } from './NoteNode.tsx';
import { newNote } from './noteCards.ts';
import { WaitingNotes } from './WaitingNotes.tsx';

/** Shows pages on a board as cards that open them. */
export const pageFeature: BoardFeature = {
  id: 'pages',
  nodeViews: { noteNode: noteView },
  tools: [
    {
      id: 'page',
      label: 'canvas:tools.page',
      icon: FileText,
      group: 'insert',
      shortcut: 'N',
      cursor: 'crosshair',
      ...placesNode(newNote),
    },
  ],
  Overlay: WaitingNotes,
};
