/** Keeps the cursor below the toolbar, which covers the top of a page that is scrolled. */
import { createExtension } from '@blocknote/core';
import { Plugin } from 'prosemirror-state';

/** The usual distance between the cursor and the edge. */
const MARGIN = 5;

const barHeight = () => document.querySelector<HTMLElement>('[data-page-bar]')?.offsetHeight ?? 0;

const edges = (margin: number) => ({
  left: margin,
  right: margin,
  bottom: margin,
  get top() {
    return margin + barHeight();
  },
});

export const visibleCursor = createExtension(() => ({
  key: 'visibleCursor',
  prosemirrorPlugins: [new Plugin({ props: { scrollThreshold: edges(0), scrollMargin: edges(MARGIN) } })],
}));
