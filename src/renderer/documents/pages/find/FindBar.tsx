import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, useEscape } from '../../../ui/index.ts';
import styles from './FindBar.module.css';
import { findTextMatches, type PageMatch } from './findTextMatches.ts';
import { highlightMatches, selectMatch } from './highlightMatches.ts';

/** The search bar of a page, which opens with Ctrl+F. */
export function FindBar({ surface }: { surface: RefObject<HTMLElement | null> }) {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey || event.code !== 'KeyF') return;
      // The bar would open behind the dialog.
      if (event.target instanceof Element && event.target.closest('[role="dialog"]')) return;
      event.preventDefault();
      setOpen(true);
    };
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, []);
  return isOpen && <OpenFindBar surface={surface} onClose={() => setOpen(false)} />;
}

function OpenFindBar({ surface, onClose }: { surface: RefObject<HTMLElement | null>; onClose: () => void }) {
  const { t } = useTranslation(['pages', 'common']);
  const [query, setQuery] = useState('');
  const [found, setFound] = useState({ count: 0, index: 0 });
  const current = useRef<PageMatch | undefined>(undefined);
  const bar = useRef<HTMLElement>(null);
  const [opener] = useState(() => document.activeElement);
  const close = () => {
    // Otherwise, nothing would have the focus, and what the user types next would be lost.
    if (bar.current?.contains(document.activeElement)) {
      if (current.current) selectMatch(current.current);
      else if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    }
    onClose();
  };
  useEscape(true, close);

  const show = useCallback(
    (words: string, wanted: number) => {
      const matches = surface.current ? findTextMatches(surface.current, words) : [];
      const index = matches.length ? (wanted + matches.length) % matches.length : 0;
      current.current = matches[index];
      highlightMatches(matches, matches[index]);
      setFound({ count: matches.length, index });
    },
    [surface],
  );
  useEffect(() => () => highlightMatches([]), []);

  const step = (by: -1 | 1) => show(query, found.index + by);
  return (
    <search className={styles.bar} ref={bar}>
      <input
        value={query}
        aria-label={t('find.label')}
        placeholder={t('find.label')}
        // biome-ignore lint/a11y/noAutofocus: the user has just opened the search and wants to type
        autoFocus
        onChange={({ target }) => {
          setQuery(target.value);
          show(target.value, 0);
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
          event.preventDefault();
          step(event.shiftKey ? -1 : 1);
        }}
      />
      <span role="status">{query && `${found.count ? found.index + 1 : 0}/${found.count}`}</span>
      <IconButton icon={ChevronUp} size="sm" label={t('find.previous')} onClick={() => step(-1)} />
      <IconButton icon={ChevronDown} size="sm" label={t('find.next')} onClick={() => step(1)} />
      <IconButton icon={X} size="sm" label={t('common:actions.close')} onClick={close} />
    </search>
  );
}
