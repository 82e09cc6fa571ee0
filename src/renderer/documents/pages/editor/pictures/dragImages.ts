/**
 * Lets users drag an image itself. The editor only drags blocks by their handles, and that of a large image is often outside of
 * the window.
 */
import { createExtension } from '@blocknote/core';
import { SideMenuExtension } from '@blocknote/core/extensions';
import { Plugin } from 'prosemirror-state';
import { selectBlockForHandle } from '../currentBlock.ts';
import type { PageEditorCore } from '../pageSchema.tsx';

export const dragImages = createExtension(({ editor }) => {
  const blockOf = ({ target }: MouseEvent) => {
    const image = editor.isEditable && target instanceof Element && target.closest('[data-content-type=image]');
    return image ? image.closest('[data-id]') : null;
  };
  return {
    key: 'dragImages',
    prosemirrorPlugins: [
      new Plugin({
        props: {
          handleDOMEvents: {
            mousedown(_view, event) {
              // The browser can only drag blocks that are selected when the mouse button is pressed.
              if (event.button === 0 && !event.shiftKey && event.target instanceof HTMLImageElement)
                selectBlockForHandle(editor as unknown as PageEditorCore, blockOf(event));
            },
            // Returns true for images, because the editor would drag them without their blocks. The menu notices the end of the
            // drag itself.
            dragstart(_view, event) {
              const block = editor.getBlock(blockOf(event)?.getAttribute('data-id') ?? '');
              if (block) editor.getExtension(SideMenuExtension)?.blockDragStart(event, block);
              return block !== undefined;
            },
          },
        },
      }),
    ],
  };
});
