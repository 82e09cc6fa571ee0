import { createContext, type ReactNode, useCallback, useContext, useLayoutEffect, useMemo, useState } from 'react';
import styles from './OpenItemChrome.module.css';

export interface OpenItemParts {
  /** Shown before the name, for example the back button. */
  before?: ReactNode;
}

interface Chrome extends OpenItemParts {
  claimBar: () => () => void;
}

const ChromeContext = createContext<Chrome | null>(null);

export interface OpenItemChromeProps {
  chrome: OpenItemParts;
  name?: string;
  children: ReactNode;
}

/** The frame of an open document. It shows a bar with the name, unless the document renders a `DocumentBar`. */
export function OpenItemChrome({ chrome, name = '', children }: OpenItemChromeProps) {
  const [claims, setClaims] = useState(0);
  const claimBar = useCallback(() => {
    setClaims((count) => count + 1);
    return () => setClaims((count) => count - 1);
  }, []);
  const shared = useMemo(() => ({ ...chrome, claimBar }), [chrome, claimBar]);
  return (
    <ChromeContext value={shared}>
      <div className={`open-item-host ${styles.host}`} data-open-item={claims > 0 ? 'own-bar' : 'host-bar'}>
        {claims === 0 && (
          <header className={styles.bar}>
            {chrome.before}
            <span className={styles.name}>{name}</span>
          </header>
        )}
        <div className={`open-item-host-body ${styles.body}`}>{children}</div>
      </div>
    </ChromeContext>
  );
}

export interface DocumentBarProps {
  /** At the start of the bar, for example the field with the name. The children are at its end. */
  start?: ReactNode;
  children?: ReactNode;
}

/** The bar of a document that has a name field or tools of its own. It replaces the common bar while it is mounted. */
export function DocumentBar({ start, children }: DocumentBarProps) {
  const { before, claimBar } = useContext(ChromeContext) ?? {};
  useLayoutEffect(() => claimBar?.(), [claimBar]);
  return (
    <header className={styles.bar}>
      {before}
      {start}
      <span className={styles.gap} />
      {children}
    </header>
  );
}
