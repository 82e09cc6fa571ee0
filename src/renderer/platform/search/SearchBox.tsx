import { Combobox, useCombobox } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SearchField } from '../../ui/index.ts';
import { returnKeyboard } from '../../ui/workArea.ts';
import styles from './SearchBox.module.css';
import { type SearchResults, searchEverywhere } from './search.ts';

/** The number of results that each source shows at first. */
const FIRST_HITS = 6;
const SHOW_ALL = 'show-all ';

export function SearchBox() {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const results = useSearch(query);
  /** The source whose results are all shown. */
  const [expanded, setExpanded] = useState<string | null>(null);
  const field = useRef<HTMLInputElement>(null);
  const combobox = useCombobox({ onDropdownClose: () => combobox.resetSelectedOption() });
  const open = combobox.dropdownOpened && query.trim() !== '' && results !== null;

  useEffect(() => {
    const focusField = (event: KeyboardEvent) => {
      // On a Mac with Korean input, the key is "ㅏ".
      const isK = event.key.toLowerCase() === 'k' || (event.code === 'KeyK' && !/[a-z]/i.test(event.key));
      if (!isK || !(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey) return;
      const isIn = (selector: string) => event.target instanceof Element && event.target.closest(selector) !== null;
      // With selected text, Ctrl+K adds a link in the page editor. The search must not take the focus from the field for
      // its address.
      if (isIn('.bn-editor[contenteditable="true"]') && getSelection()?.isCollapsed === false) return;
      // Opening a result would close the dialog and discard what the user has typed there.
      if (isIn('[role="dialog"]')) return;
      event.preventDefault();
      field.current?.select();
    };
    // Text fields on boards and in the schedule stop all keys, so that they don't reach the shortcuts behind them.
    addEventListener('keydown', focusField, { capture: true });
    return () => removeEventListener('keydown', focusField, { capture: true });
  }, []);

  // Enter opens the first result. Results that arrive later are added below and don't change the selection.
  const firstId = results?.groups[0]?.hits[0]?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: `combobox` is a new object in each render
  useEffect(() => {
    if (open) combobox.selectFirstOption();
  }, [open, results?.query, firstId]);

  const openHit = (id: string) => {
    if (id.startsWith(SHOW_ALL)) return setExpanded(id.slice(SHOW_ALL.length));
    const hit = results?.groups.flatMap(({ hits }) => hits).find((one) => one.id === id);
    combobox.closeDropdown();
    setQuery('');
    field.current?.blur();
    hit?.open();
  };

  return (
    <Combobox store={combobox} onOptionSubmit={openHit} width={360} position="bottom-end">
      <Combobox.Target>
        <div className={styles.box}>
          <Combobox.EventsTarget>
            <SearchField
              ref={field}
              label={t('search.label')}
              shortcut="Mod+K"
              value={query}
              onFocus={() => combobox.openDropdown()}
              onBlur={() => combobox.closeDropdown()}
              // The first Escape clears the field.
              onKeyDown={({ key }) => key === 'Escape' && !query && returnKeyboard()}
              onChange={(value) => {
                setQuery(value);
                setExpanded(null);
                combobox.openDropdown();
              }}
            />
          </Combobox.EventsTarget>
        </div>
      </Combobox.Target>
      <Combobox.Dropdown hidden={!open}>
        <Combobox.Options mah={420} style={{ overflowY: 'auto' }}>
          {results?.groups.length === 0 && (
            <Combobox.Empty>{t(results.isComplete ? 'search.nothing' : 'list.loading')}</Combobox.Empty>
          )}
          {results?.groups.map(({ heading, hits }) => (
            <Combobox.Group key={heading} label={heading}>
              {hits.slice(0, heading === expanded ? undefined : FIRST_HITS).map(({ id, title, detail, icon: Icon }) => (
                <Combobox.Option key={id} value={id} className={styles.hit}>
                  <Icon size={16} strokeWidth={1.6} aria-hidden />
                  <span className={styles.words}>
                    <span>{title}</span>
                    {detail && <span className={styles.detail}>{detail}</span>}
                  </span>
                </Combobox.Option>
              ))}
              {hits.length > FIRST_HITS && heading !== expanded && (
                <Combobox.Option value={SHOW_ALL + heading} className={styles.hit}>
                  {t('search.showAll', { count: hits.length })}
                </Combobox.Option>
              )}
            </Combobox.Group>
          ))}
        </Combobox.Options>
      </Combobox.Dropdown>
    </Combobox>
  );
}

/** Returns null until the first results arrive. The results of the previous query stay until new ones arrive. */
function useSearch(query: string): SearchResults | null {
  const [results, setResults] = useState<SearchResults | null>(null);
  useEffect(() => {
    const search = new AbortController();
    searchEverywhere(query, search.signal, setResults);
    return () => search.abort();
  }, [query]);
  return results;
}
