/*
 * Reduces the save state of the board body, its pictures and its documents to one reason, and
 * shows that reason as a short label with an icon and a longer tip. The body comes first: uploads
 * are mentioned only once the body itself is saved. The reason is also the key of the texts and of
 * the icon table, so a new reason needs an entry in each of them.
 */
import { Check, CloudOff, TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { createStore, useStore } from 'zustand';
import type { ArrivingDocument, DocumentUploadState } from '../../board/files/boardDocuments.ts';
import { isFull } from '../../project/live/liveState.ts';
import { isConflict } from '../../project/saving/privateBody.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { useViewOnly } from '../../project/session/useViewOnly.ts';
import { Tip } from '../../ui/index.ts';
import styles from './BoardBar.module.css';

/** A board counts as saved only when its images and documents are uploaded. */
const PICTURE_REASONS = {
  none: null,
  arriving: 'saving',
  uploading: 'pictures-uploading',
  waiting: 'offline',
  teamFull: 'pictures-team-full',
  failed: 'pictures-failed',
} as const;

/** The first state that a document has decides. */
const DOCUMENT_REASONS: readonly [DocumentUploadState, 'documents-uploading' | 'offline' | 'documents-failed'][] = [
  ['uploading', 'documents-uploading'],
  ['waiting', 'offline'],
  ['failed', 'documents-failed'],
];
/**
 * An empty store for sessions without documents. It lets the component call useStore in every
 * render, and because it is created once, the subscription stays the same.
 */
const NO_DOCUMENTS = createStore<readonly ArrivingDocument[]>(() => []);

/**
 * Goes through the reasons in their order, not through the documents: with one failed and one
 * uploading document, the result is 'documents-uploading'. Without a match, as for an empty list,
 * it is undefined.
 */
const documentReasonOf = (arriving: readonly ArrivingDocument[]) =>
  DOCUMENT_REASONS.find(([state]) => arriving.some((document) => document.state === state))?.[1];

export function SaveState({ session }: { session: BoardSession }) {
  const { t } = useTranslation(['common', 'project']);
  const viewOnly = useViewOnly(session);
  const saving = useStore(session.saving);
  // Selecting the reason instead of the whole state avoids a new render while the reason stays the
  // same.
  const pictures = useStore(session.pictures, ({ state }) => PICTURE_REASONS[state]);
  const documents = useStore(session.assets.documents?.arriving ?? NO_DOCUMENTS, documentReasonOf);
  // Edits from before the right to edit was lost are still reported.
  if (viewOnly && saving.status === 'saved') {
    return <span className={styles.state}>{t(`project:board.viewOnly.${viewOnly}`)}</span>;
  }
  // SaveConflict reports conflicts, together with the choices.
  if (isConflict(saving)) return null;
  // 'waiting' alone doesn't tell the user anything, so its reason takes its place.
  const body = saving.status === 'waiting' ? saving.reason : saving.status;
  const isBoardFull = saving.status === 'refused' && isFull(saving.code);
  // A full board replaces the general 'refused'. Otherwise pictures go before documents: with a
  // saved body, a waiting picture and a failed document, the result is 'offline'. If neither has a
  // reason, the body's own state remains.
  const reason = isBoardFull ? 'board-full' : (body === 'saved' && (pictures || documents)) || body;
  // States with null are shown as text without an icon.
  const Icon = {
    saved: Check,
    saving: null,
    offline: CloudOff,
    sharing: null,
    refused: TriangleAlert,
    'board-full': TriangleAlert,
    'storage-full': TriangleAlert,
    'no-room': TriangleAlert,
    'pictures-uploading': null,
    'pictures-team-full': TriangleAlert,
    'pictures-failed': TriangleAlert,
    'documents-uploading': null,
    'documents-failed': TriangleAlert,
  }[reason];
  return (
    <Tip label={t(`project:board.savingDetail.${reason}`)}>
      <span className={styles.state} data-state={reason} data-help="board-saving" role="status">
        {Icon && <Icon size={14} strokeWidth={1.6} aria-hidden />}
        {t(`project:board.saving.${reason}`)}
      </span>
    </Tip>
  );
}
