import { createBlockSpec } from '@blocknote/core';

/** Pictures side by side. They are its children; it has nothing else. */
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
