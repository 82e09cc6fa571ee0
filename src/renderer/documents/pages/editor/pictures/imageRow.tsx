import { createBlockSpec } from '@blocknote/core';

/** A row of images. The images are its children. */
export const imageRowBlock = createBlockSpec(
  { type: 'imageRow', propSchema: {}, content: 'none', layoutOnly: true, children: { allow: 'blocks' } },
  {
    renderFrame() {
      const dom = document.createElement('div');
      dom.className = 'sorn-image-row';
      return { dom, slot: dom };
    },
  },
);
