import { useEffect } from 'react';
import { i18n } from '../../locales/index.ts';
import { addSearchSource } from '../../platform/search/search.ts';

/** Lets the search field of the top bar find documents. The code for it loads with the first search. */
export function useDocumentSearch(): void {
  useEffect(
    () =>
      addSearchSource(() => ({
        heading: i18n.t('common:search.documents'),
        isSlow: true,
        search: async (query) => (await import('./findDocuments.ts')).findDocuments(query),
      })),
    [],
  );
}
