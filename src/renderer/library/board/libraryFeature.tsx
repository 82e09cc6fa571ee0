/** The library on the board: opens its window, saves selected nodes in it, and receives its items. */
import { LibraryBig } from 'lucide-react';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { BoardFeature } from '../../board/features.ts';
import { finalItemOf } from '../../board/nodes/picture/finalPicture.ts';
import { openLibrary } from '../openLibrary.ts';
import { addToLibrary, canAddToLibrary } from './addToLibrary.ts';
import { useShownToLibrary } from './libraryOnBoard.ts';

export const libraryFeature: BoardFeature = {
  id: 'library',
  tools: [
    {
      id: 'library',
      label: 'canvas:tools.library',
      icon: LibraryBig,
      group: 'library',
      shortcut: 'A',
      run: () => openLibrary(),
    },
  ],
  actions: [
    {
      id: 'keep',
      group: 'keep',
      icon: LibraryBig,
      label: 'canvas:actions.addToLibrary',
      shortcut: 'Mod+Shift+S',
      // One suitable node is enough. With two photos and an unsupported node selected, the action
      // is shown, two items are saved and the notice counts one as left out.
      visible: ({ items }) => items.some(({ node }) => canAddToLibrary(node)),
      async run({ canvas, items }) {
        // Waits for all items before anything is saved, so if one of these promises rejects,
        // nothing reaches the library.
        const saved = await Promise.all(items.map((item) => finalItemOf(canvas, item)));
        await addToLibrary(
          canvas,
          saved.map(({ node }) => node),
        );
      },
    },
  ],
  // Draws nothing. It is a component because the hook needs the canvas from the context, and
  // unmounting it stops the board from receiving items.
  Overlay: function LibraryIntake() {
    useShownToLibrary(useCanvas());
    return null;
  },
};
