import { Component, type ReactNode, type RefObject } from 'react';

interface KeptScrollProps {
  surface: RefObject<HTMLElement | null>;
  isEditable: boolean;
  children: ReactNode;
}

/**
 * Keeps the text in place when a page becomes editable or read-only. The editor then rebuilds its content. While it is
 * empty, the window scrolls to the top, so readers would lose their place whenever a colleague starts or stops editing.
 */
export class KeptScroll extends Component<KeptScrollProps> {
  override getSnapshotBeforeUpdate(previous: KeptScrollProps): number | null {
    return previous.isEditable === this.props.isEditable ? null : this.topOfText();
  }

  override componentDidUpdate(_props: KeptScrollProps, _state: unknown, topBefore: number | null): void {
    const top = this.topOfText();
    if (topBefore !== null && top !== null) this.props.surface.current?.closest('main')?.scrollBy(0, top - topBefore);
  }

  override render(): ReactNode {
    return this.props.children;
  }

  private topOfText(): number | null {
    return this.props.surface.current?.querySelector('.bn-editor')?.getBoundingClientRect().top ?? null;
  }
}
