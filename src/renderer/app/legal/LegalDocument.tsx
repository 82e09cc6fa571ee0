/*
 * Shows a bundled legal page in a dialog. The HTML file for the name and the current language is
 * loaded when the dialog needs it, reduced to a plain tree by `parseLegalDocument` and rebuilt as
 * React elements. The page's own markup therefore never reaches the DOM directly. A missing or
 * unreadable file ends in the failure state, which offers a retry.
 */
import { createElement, Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Dialog, ListState } from '../../ui/index.ts';
import styles from './LegalDocument.module.css';
import { type LegalTree, parseLegalDocument } from './parseLegalDocument.ts';

export const LEGAL_DOCUMENTS = ['terms', 'privacy'] as const;
export type LegalDocumentName = (typeof LEGAL_DOCUMENTS)[number];

/**
 * Maps each path to a function that loads the file as a string, so no text is fetched before it is
 * opened. The keys must match the path built in `readDocument`.
 */
const files = import.meta.glob<string>('./texts/*.html', { query: '?raw', import: 'default' });

/** Shows the terms or the privacy policy above the current page. */
export function LegalDocument({ name, onClose }: { name: LegalDocumentName; onClose: () => void }) {
  const { t, i18n } = useTranslation();
  const [loaded, reload] = useLoaded(() => readDocument(name, i18n.language));
  return (
    <Dialog open onClose={onClose} title={t(`legal.${name}`)} width={640}>
      <ListState
        status={loaded.status}
        failure={t('legal.failed')}
        onRetry={() => void reload()}
        isEmpty={false}
        empty={null}
      >
        <article className={styles.text}>{loaded.status === 'ready' && elementsOf(loaded.value)}</article>
      </ListState>
    </Dialog>
  );
}

/**
 * A language without a file gives an empty string, which the parser turns into null. Both cases
 * throw, so that the list state shows the failure instead of an empty dialog.
 */
async function readDocument(name: LegalDocumentName, language: string): Promise<LegalTree> {
  const tree = parseLegalDocument((await files[`./texts/${name}.${language}.html`]?.()) ?? '');
  if (!tree) throw new Error('legal_document_unreadable');
  return tree;
}

/**
 * Calls itself for nested entries. Elements without children get no child argument at all, because
 * React throws when `br` or `hr` receives one.
 */
function elementsOf(tree: LegalTree): ReactNode {
  return tree.map((entry, position) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the document never changes while it is shown
    <Fragment key={position}>
      {typeof entry === 'string'
        ? entry
        : createElement(
            entry.tag,
            entry.className ? { className: entry.className } : null,
            ...(entry.children.length > 0 ? [elementsOf(entry.children)] : []),
          )}
    </Fragment>
  ));
}
