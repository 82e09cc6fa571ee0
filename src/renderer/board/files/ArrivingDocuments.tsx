import { RotateCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { textOf } from '../../locales/index.ts';
import { Button } from '../../ui/index.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { ArrivingDocument, BoardDocuments } from './boardDocuments.ts';
import styles from './DocumentCard.module.css';
import { DocumentIcon } from './DocumentIcon.tsx';
import { boardDocumentErrorText, sizeText } from './documentNode.ts';

/** Shows documents that are still being uploaded, at their future places on the board. */
export function ArrivingDocuments() {
  const { documents } = useCanvas().assets;
  return documents ? <Arriving documents={documents} /> : null;
}

function Arriving({ documents }: { documents: BoardDocuments }) {
  const arriving = useStore(documents.arriving);
  return arriving.map((document) => <Card key={document.id} document={document} documents={documents} />);
}

function Card({ document, documents }: { document: ArrivingDocument; documents: BoardDocuments }) {
  const { t } = useTranslation('canvas');
  const { id, x, y, width, height, fileName, kind, sizeBytes, state, failure } = document;
  const words = failure
    ? boardDocumentErrorText(failure, textOf)
    : `${t(`boardDocument.${state}`)} · ${sizeText(sizeBytes)}`;
  return (
    <div
      className={styles.arriving}
      style={{ width, height, transform: `translate(${x}px,${y}px)` }}
      data-state={state}
    >
      <div className={styles.card} role="status" aria-label={`${fileName}: ${words}`}>
        <div className={styles.sheet}>
          <DocumentIcon kind={kind} />
        </div>
        {state === 'uploading' && <div className={styles.bar} />}
        <div className={styles.facts}>
          <span className={styles.name} title={fileName}>
            {fileName}
          </span>
          <span className={styles.details} data-failed={state === 'failed' || undefined}>
            {words}
          </span>
          <div className={`${styles.actions} nodrag nopan`} data-own-pointer>
            {state !== 'uploading' && (
              <Button size="sm" icon={RotateCw} onClick={() => documents.retry(id)}>
                {t('picture.retry')}
              </Button>
            )}
            <Button size="sm" onClick={() => documents.giveUp(id)}>
              {t(state === 'uploading' ? 'boardDocument.cancel' : 'boardDocument.remove')}
            </Button>
          </div>
        </div>
      </div>
    </div>
  );
}
