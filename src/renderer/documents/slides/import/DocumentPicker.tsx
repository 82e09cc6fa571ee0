/*
 * Lets the user pick one document from the boards or the library and hands it to the caller as a
 * File. The switch at the top sets the source, and Entries lists that source and reads the entry
 * that is clicked. Both sources deliver the same entry type, so the list treats them alike. After
 * a successful read the dialog is closed first and the file is passed on second; a failed read
 * leaves it open for another try.
 */
import { FileText } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { sizeText } from '../../../board/files/documentNode.ts';
import styles from '../../../ui/folderPicker.module.css';
import { addToast, Dialog, ListState, Message, SegmentedControl, SkeletonRows } from '../../../ui/index.ts';
import {
  type DocumentSourceEntry,
  listBoardDocuments,
  listLibraryDocuments,
  readDocumentSource,
} from './documentSources.ts';

type Source = DocumentSourceEntry['source'];

export interface DocumentPickerProps {
  boardId: ProjectId;
  onChoose: (file: File) => void;
  onClose: () => void;
}

/** Selects a document from the boards of the project or from the library. */
export function DocumentPicker({ boardId, onChoose, onClose }: DocumentPickerProps) {
  const { t } = useTranslation('markup');
  const [source, setSource] = useState<Source>('board');
  return (
    <Dialog open onClose={onClose} title={t('documentPicker.title')} width={440}>
      <SegmentedControl
        fullWidth
        mb="sm"
        aria-label={t('documentPicker.title')}
        value={source}
        data={[
          { value: 'board', label: t('documentPicker.board') },
          { value: 'local', label: t('documentPicker.local') },
        ]}
        onChange={(next) => setSource(next as Source)}
      />
      <Entries key={source} source={source} boardId={boardId} onChoose={onChoose} onClose={onClose} />
    </Dialog>
  );
}

function Entries({ source, boardId, onChoose, onClose }: DocumentPickerProps & { source: Source }) {
  const { t } = useTranslation('markup');
  const [entries, setEntries] = useState<readonly DocumentSourceEntry[] | 'loading' | 'failed'>('loading');
  const [reading, setReading] = useState<string | null>(null);
  // Set by the effect and not by the initial value, so that it is true again when React's Strict
  // Mode runs the cleanup and the effect a second time.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  // Used for the first load and for the retry. It changes only with the source or the board, which
  // is what makes the effect below run again.
  const read = useCallback(() => {
    setEntries('loading');
    (source === 'board' ? listBoardDocuments(boardId) : listLibraryDocuments()).then(setEntries, (error: unknown) => {
      console.warn('[slides] documents could not be listed:', error);
      setEntries('failed');
    });
  }, [source, boardId]);
  useEffect(read, [read]);

  async function choose(entry: DocumentSourceEntry): Promise<void> {
    // Disables the rows until the read ends, so that a second click can't start another one. It is
    // reset only after a failure, because success closes the dialog.
    setReading(entry.id);
    try {
      const file = await readDocumentSource(entry, boardId);
      // The user may have canceled while a large file was being downloaded.
      if (!isShown.current) return;
      onClose();
      onChoose(file);
    } catch (error) {
      console.warn('[slides] a document could not be read:', error);
      // After the dialog is gone, a failure is only logged.
      if (!isShown.current) return;
      addToast({ type: 'error', message: t('documentPicker.readFailed', { name: entry.name }) });
      setReading(null);
    }
  }

  // A string is a status, so there are no rows yet. An array, even an empty one, counts as
  // 'ready'.
  const rows = typeof entries === 'string' ? [] : entries;
  return (
    <ListState
      status={typeof entries === 'string' ? entries : 'ready'}
      failure={t('documentPicker.failed')}
      onRetry={read}
      skeleton={<SkeletonRows count={4} />}
      isEmpty={rows.length === 0}
      empty={<Message icon={FileText} title={t(`documentPicker.${source}Empty`)} />}
    >
      <div className={styles.folders}>
        {rows.map((entry) => (
          <button key={entry.id} type="button" disabled={reading !== null} onClick={() => void choose(entry)}>
            <FileText size={16} strokeWidth={1.6} aria-hidden />
            <span title={entry.name}>{entry.name}</span>
            {entry.sizeBytes > 0 && <small>{sizeText(entry.sizeBytes)}</small>}
          </button>
        ))}
      </div>
    </ListState>
  );
}
