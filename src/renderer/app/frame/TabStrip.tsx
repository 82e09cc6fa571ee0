import { X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type TopBarTab, useTopBarTabs } from '../../platform/topBarTabs.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { IconButton, moveFocusWithArrows } from '../../ui/index.ts';
import styles from './TabStrip.module.css';

export function TabStrip() {
  const { t } = useTranslation();
  const { tabs } = useTopBarTabs();
  const current = tabs.find((tab) => tab.current);
  // Only one tab is in the tab order. The arrow keys reach the others.
  const entrance = current ?? tabs[0];
  const strip = useCurrentInSight(current?.id);
  return (
    <div
      ref={strip}
      className={styles.strip}
      role="tablist"
      aria-label={t('topBar.tabs')}
      onKeyDown={(event) => moveFocusWithArrows(event, 'tab')}
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
    >
      {tabs.map((tab) => (
        <Tab key={tab.id} tab={tab} isEntrance={tab === entrance} />
      ))}
    </div>
  );
}

/** Scrolls the current tab into view, also when the window is resized. */
function useCurrentInSight(id: string | undefined): RefObject<HTMLDivElement | null> {
  const strip = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const tabs = strip.current;
    if (!tabs || !id) return;
    // The observer also runs once at the start.
    const observer = new ResizeObserver(() =>
      tabs.querySelector('[data-current]')?.scrollIntoView({ inline: 'nearest', block: 'nearest' }),
    );
    observer.observe(tabs);
    return () => observer.disconnect();
  }, [id]);
  return strip;
}

function Tab({ tab: { title, current, open, close, rename }, isEntrance }: { tab: TopBarTab; isEntrance: boolean }) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const [isRenaming, setRenaming] = useState(false);
  // Delete must not close the tab, because it deletes what is selected on the board.
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'F2' || !rename) return;
    event.preventDefault();
    setRenaming(true);
  };
  return (
    <div
      className={styles.tab}
      data-current={current || undefined}
      onAuxClick={(event) => event.button === 1 && close?.()}
    >
      {isRenaming && (
        <InlineName
          name={title}
          label={t('boardList.newNameOf', { name: title })}
          returnTo={button}
          onDone={(name) => {
            setRenaming(false);
            if (name) rename?.(name);
          }}
        />
      )}
      <button
        ref={button}
        data-covered={isRenaming || undefined}
        type="button"
        role="tab"
        className={styles.title}
        aria-selected={current}
        tabIndex={isEntrance ? 0 : -1}
        title={title}
        onClick={open}
        onDoubleClick={() => rename && setRenaming(true)}
        onKeyDown={onKeyDown}
      >
        {title}
      </button>
      {close && (
        <IconButton
          icon={X}
          size="sm"
          className={styles.close}
          label={t('topBar.closeTab', { title })}
          tabIndex={isEntrance ? 0 : -1}
          onClick={close}
        />
      )}
    </div>
  );
}
