import { X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, stepFocus } from '../../ui/index.ts';
import styles from './TabStrip.module.css';
import { type TopBarTab, useTopBarTabs } from './topBarTabs.ts';

export function TabStrip() {
  const { t } = useTranslation();
  const { tabs } = useTopBarTabs();
  // The arrows lead to the others.
  const entrance = tabs.find(({ current }) => current) ?? tabs[0];
  return (
    <div
      className={styles.strip}
      role="tablist"
      aria-label={t('topBar.tabs')}
      onKeyDown={(event) => stepFocus(event, 'tab')}
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
    >
      {tabs.map((tab) => (
        <Tab key={tab.id} tab={tab} isEntrance={tab === entrance} />
      ))}
    </div>
  );
}

function Tab({ tab: { title, current, open, close }, isEntrance }: { tab: TopBarTab; isEntrance: boolean }) {
  const { t } = useTranslation();
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (current) element.current?.scrollIntoView({ inline: 'nearest', block: 'nearest' });
  }, [current]);
  return (
    <div
      ref={element}
      className={styles.tab}
      data-current={current || undefined}
      onAuxClick={(event) => event.button === 1 && close?.()}
    >
      <button
        type="button"
        role="tab"
        className={styles.title}
        aria-selected={current}
        tabIndex={isEntrance ? 0 : -1}
        title={title}
        onClick={open}
        onKeyDown={(event) => event.key === 'Delete' && close?.()}
      >
        {title}
      </button>
      {close && (
        <IconButton
          icon={X}
          size="sm"
          className={styles.close}
          label={t('topBar.closeTab', { title })}
          tabIndex={-1}
          onClick={close}
        />
      )}
    </div>
  );
}
