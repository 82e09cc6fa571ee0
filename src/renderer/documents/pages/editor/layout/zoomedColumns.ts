/**
 * Keeps a dragged column border under the pointer if the page or the table is zoomed. The editor adds the movement of
 * the pointer in the window to the width in the page, although they have different scales.
 */
import { createExtension } from '@blocknote/core';
import { columnResizingPluginKey } from 'prosemirror-tables';

export const zoomedColumns = createExtension(({ editor }) => ({
  key: 'zoomedColumns',
  mount({ dom, signal }) {
    const onMouseDown = (event: Event) => {
      const table = event.target instanceof Element ? event.target.closest('table') : null;
      const handle = columnResizingPluginKey.getState(editor.prosemirrorState)?.activeHandle ?? -1;
      if (!table || handle === -1 || !(event instanceof MouseEvent)) return;
      const zoom = table.getBoundingClientRect().width / table.offsetWidth || 1;
      scaleMovement(event.clientX, zoom);
    };
    dom.addEventListener('mousedown', onMouseDown, { capture: true, signal });
  },
}));

/** The editor listens to the window, so its listeners run after these and see the changed position. */
function scaleMovement(startX: number, zoom: number): void {
  const ending = new AbortController();
  const scale = (event: MouseEvent) => {
    Object.defineProperty(event, 'clientX', { value: startX + (event.clientX - startX) / zoom });
    if (event.type === 'mouseup' || event.buttons === 0) ending.abort();
  };
  for (const type of ['mousemove', 'mouseup'] as const) {
    addEventListener(type, scale, { capture: true, signal: ending.signal });
  }
}
