/** Keeps the cursor below the toolbar, which covers the top of a page that is scrolled. */
import { createExtension } from '@blocknote/core';
import { Plugin } from 'prosemirror-state';

/** The usual distance between the cursor and the edge. */
const MARGIN = 5;

const findBar = () => document.querySelector<HTMLElement>('[data-page-bar]');
const barHeight = () => findBar()?.offsetHeight ?? 0;

const edges = (margin: number) => ({
  left: margin,
  right: margin,
  bottom: margin,
  get top() {
    return margin + barHeight();
  },
});

export const visibleCursor = createExtension(({ editor }) => ({
  key: 'visibleCursor',
  mount({ dom, signal }) {
    const bar = findBar();
    if (!bar) return;
    // The bar grows when it asks what to do with changes that could not be saved.
    const observer = new ResizeObserver(() => {
      const { activeElement: focused } = document;
      if (!focused || !dom.contains(focused)) return;
      const { prosemirrorView: view } = editor;
      const cursor = focused === dom ? view.coordsAtPos(view.state.selection.head) : focused.getBoundingClientRect();
      const covered = bar.getBoundingClientRect();
      // Don't scroll back if the user has scrolled away from the cursor.
      if (cursor.top < covered.top || cursor.top >= covered.bottom) return;
      dom.closest('main')?.scrollBy(0, cursor.top - covered.bottom - MARGIN);
    });
    observer.observe(bar);
    signal.addEventListener('abort', () => observer.disconnect());
  },
  prosemirrorPlugins: [new Plugin({ props: { scrollThreshold: edges(0), scrollMargin: edges(MARGIN) } })],
}));
