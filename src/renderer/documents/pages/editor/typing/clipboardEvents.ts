/**
 * Passes copy, cut and paste on to the editor. If an image without any text above it is selected, the browser may have no
 * selection, and sends these events to the whole document.
 */
import { createExtension } from '@blocknote/core';

export const clipboardEvents = createExtension(() => ({
  key: 'clipboardEvents',
  mount({ dom, signal }) {
    const passOn = (event: ClipboardEvent) => {
      if (event.target !== document.body || document.activeElement !== dom) return;
      const { type, clipboardData } = event;
      if (!dom.dispatchEvent(new ClipboardEvent(type, { clipboardData, cancelable: true }))) event.preventDefault();
    };
    for (const type of ['copy', 'cut', 'paste'] as const) document.body.addEventListener(type, passOn, { signal });
  },
}));
