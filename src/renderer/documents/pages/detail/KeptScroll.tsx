import { Component, type ReactNode, type RefObject } from 'react';

interface KeptScrollProps {
  surface: RefObject<HTMLElement | null>;
  isEditable: boolean;
  children: ReactNode;
}

/** What stays in place: the title if the user sees it, otherwise the text. */
interface Anchor {
  selector: 'header' | '.bn-editor';
  top: number;
}

/**
 * Keeps a page in place when it becomes editable or read-only. The editor then rebuilds its content. While it is empty, the
 * window scrolls to the top, so readers would lose their place whenever a colleague starts or stops editing.
 */
export class KeptScroll extends Component<KeptScrollProps> {
  override getSnapshotBeforeUpdate(previous: KeptScrollProps): Anchor | null {
    if (previous.isEditable === this.props.isEditable) return null;
    // The notice about the colleague appears between the title and the text.
    const isTitleVisible = (this.boxOf('header')?.bottom ?? 0) > (this.scroller()?.getBoundingClientRect().top ?? 0);
    const selector = isTitleVisible ? 'header' : '.bn-editor';
    const box = this.boxOf(selector);
    return box && { selector, top: box.top };
  }

  override componentDidUpdate(_props: KeptScrollProps, _state: unknown, before: Anchor | null): void {
    const after = before && this.boxOf(before.selector);
    if (after) this.scroller()?.scrollBy(0, after.top - before.top);
  }

  override render(): ReactNode {
    return this.props.children;
  }

  private scroller() {
    return this.props.surface.current?.closest('main');
  }

  private boxOf(selector: Anchor['selector']): DOMRect | null {
    return this.props.surface.current?.querySelector(selector)?.getBoundingClientRect() ?? null;
  }
}
