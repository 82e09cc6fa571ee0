import { Download, FilePlus2, FolderOpen, Save } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { SourcePicture } from '../../ai/kit/source/sourcePicture.ts';
import { chooseFile } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { beginOpening, openPage } from '../../platform/pages/navigation.ts';
import { addToast, BackLink, Button, Dialog, Tip } from '../../ui/index.ts';
import '../ai/resultDestination.ts';
import { followDocumentRuns } from '../ai/documentRuns.ts';
import type { ImageDocSession } from '../document/session.ts';
import { notifyEditor } from '../editor/notices.ts';
import { missingFonts } from '../panels/fonts.ts';
import { NewDocumentDialog } from '../start/NewDocumentDialog.tsx';
import { EDITABLE_FILES } from '../start/StartScreen.tsx';
import { EditorWorkspace } from './EditorWorkspace.tsx';
import { type ExportKind, exportFile } from './exportFile.ts';
import styles from './OpenedDocument.module.css';
import { type EditorPlace, openDocument, openInEditor } from './openRequests.ts';
import type { NewContent } from './readRequest.ts';
import { SaveFailure } from './SaveFailure.tsx';
import { noteSavedLater } from './useDocumentSession.ts';
import { useNewerVersions } from './useNewerVersions.ts';
import { useTypeface } from './useTypeface.ts';

interface OpenedDocumentProps {
  session: ImageDocSession;
  name: string;
  /** The features that were lost during an import. */
  left: NewContent['left'];
  /** The photo that was opened as a new document. */
  picture: SourcePicture | null;
  place: EditorPlace;
  /** Starts with the crop tool. */
  isCropping: boolean;
  isReadOnly: boolean;
  /** The address that the back button leads to. */
  back: string;
}

export function OpenedDocument(props: OpenedDocumentProps) {
  const { session, name, left, picture, place, isCropping, isReadOnly, back } = props;
  const isStoredPicture = picture !== null;
  const { t } = useTranslation('imageEditor');
  const [isNew, setNew] = useState(false);
  const hasTypeface = useTypeface();
  const title = name || t('untitled');
  const save = useCallback(() => {
    if (!isReadOnly) void session.save();
  }, [session, isReadOnly]);
  useEffect(followDocumentRuns, []);
  useEffect(() => {
    const fonts = isReadOnly ? '' : missingFonts(session.editor.state.getState().doc).join(', ');
    const message = textOf('imageEditor:notices.missingFonts', { fonts });
    if (fonts) addToast({ type: 'warning', message, replaceKey: 'missing-fonts' });
  }, [session, isReadOnly]);

  const fileMenu = () => [
    {
      entries: [
        { label: t('file.new'), icon: FilePlus2, run: () => setNew(true) },
        {
          label: t('file.open'),
          icon: FolderOpen,
          run: () =>
            void chooseFile(EDITABLE_FILES).then((file) => file && openInEditor({ kind: 'file', file }, place)),
        },
        {
          label: t('file.copies'),
          run: () => openPage('imageEditor', place.boardId ? { id: place.boardId } : {}),
        },
      ],
    },
    { entries: [{ label: t('file.save'), icon: Save, shortcut: 'Mod+S', disabled: isReadOnly, run: save }] },
    {
      heading: t('file.export'),
      entries: (['png', 'jpeg', 'psd'] as const).map((kind: ExportKind) => ({
        label: t(`export.${kind}`),
        icon: Download,
        run: () => void exportFile(session.editor, kind, { name: title, boardId: place.boardId }),
      })),
    },
  ];

  if (!hasTypeface) return null;
  return (
    <>
      <EditorWorkspace
        document={session.editor}
        picture={picture}
        boardId={place.boardId}
        isCropping={isCropping}
        isReadOnly={isReadOnly}
        start={
          <>
            <LeaveLink to={back} session={session} isStoredPicture={isStoredPicture} isReadOnly={isReadOnly} />
            <span className={styles.title} title={title}>
              {title}
            </span>
          </>
        }
        end={<SaveControls session={session} isStoredPicture={isStoredPicture} isReadOnly={isReadOnly} onSave={save} />}
        notices={<Notices session={session} left={left} place={place} />}
        fileMenu={fileMenu}
        onSave={save}
      />
      {isNew && (
        <NewDocumentDialog
          onClose={() => setNew(false)}
          onDone={(document) => openInEditor({ kind: 'new', document }, place)}
        />
      )}
    </>
  );
}

/** Returns true for a picture that was only opened. Nothing is lost if the user leaves without saving it. */
function useIsUntouched(session: ImageDocSession, isStoredPicture: boolean): boolean {
  const { status, errorCode } = useStore(session.state);
  const isEdited = useStore(session.editor.state, ({ revision }) => revision > 0);
  return isStoredPicture && !isEdited && status === 'unsaved' && errorCode === null;
}

interface LeaveLinkProps {
  to: string;
  session: ImageDocSession;
  isStoredPicture: boolean;
  isReadOnly: boolean;
}

/** The changes are already saved on this computer, but the board only shows the last save. */
function LeaveLink({ to, session, isStoredPicture, isReadOnly }: LeaveLinkProps) {
  const { t } = useTranslation('imageEditor');
  const { status } = useStore(session.state);
  const isUntouched = useIsUntouched(session, isStoredPicture);
  const [isAsking, setAsking] = useState(false);
  const leave = () => location.assign(to);
  const saveLater = () => {
    noteSavedLater(session.docId);
    leave();
  };
  /** The user may close the dialog and go on working, or go to another page, before the document is saved. */
  const isWanted = useRef(false);
  useEffect(() => {
    isWanted.current = isAsking;
    return () => {
      isWanted.current = false;
    };
  }, [isAsking]);
  async function saveAndLeave(): Promise<void> {
    const isSaved = await session.save();
    if (!isWanted.current) return;
    if (isSaved) leave();
    else setAsking(false);
  }
  return (
    <>
      <BackLink
        href={to}
        label={t('backToBoard')}
        onClick={(event) => {
          const hasUnsaved = status === 'unsaved' || session.isEditedWhileSaving();
          if (!hasUnsaved || isReadOnly || isUntouched) return;
          event.preventDefault();
          setAsking(true);
        }}
      />
      <Dialog
        open={isAsking}
        onClose={() => setAsking(false)}
        title={t('leave.title')}
        actions={
          <>
            <Button onClick={saveLater}>{t('leave.later')}</Button>
            <Button variant="primary" busy={status === 'saving'} onClick={() => void saveAndLeave()}>
              {t('leave.save')}
            </Button>
          </>
        }
      >
        {t('leave.detail')}
      </Dialog>
    </>
  );
}

interface SaveControlsProps {
  session: ImageDocSession;
  isStoredPicture: boolean;
  isReadOnly: boolean;
  onSave: () => void;
}

function SaveControls({ session, isStoredPicture, isReadOnly, onSave }: SaveControlsProps) {
  const { t } = useTranslation('imageEditor');
  const { status, progress, errorCode, isKept, isAccessLost } = useStore(session.state);
  const isUntouched = useIsUntouched(session, isStoredPicture);
  if (isReadOnly) return <span className={styles.status}>{t('save.readOnly')}</span>;
  const percent = progress?.total ? Math.round((progress.done / progress.total) * 100) : null;
  const state = errorCode && (status === 'unsaved' || isAccessLost) ? 'failed' : status;
  const hint = status === 'unsaved' ? t(isKept ? 'save.kept' : 'save.notKept') : t(`save.${state}`);
  return (
    <>
      {!isUntouched && (
        <Tip label={hint}>
          <span className={styles.status} role="status" data-save-state={state} data-kept={isKept}>
            {t(`save.${state}`)}
            {percent !== null && ` ${percent}%`}
          </span>
        </Tip>
      )}
      <Button
        size="sm"
        variant="primary"
        icon={Save}
        busy={status === 'saving'}
        disabled={status === 'saved' || status === 'conflict'}
        onClick={onSave}
      >
        {t('save.button')}
      </Button>
    </>
  );
}

type NoticesProps = Pick<OpenedDocumentProps, 'session' | 'left' | 'place'>;

const LOSSES = ['texts', 'adjustments', 'effects', 'blendModes'] as const;

function Notices({ session, left, place }: NoticesProps) {
  const { t } = useTranslation(['imageEditor', 'common']);
  const { status, isAccessLost, hasEarlierEdits } = useStore(session.state);
  useNewerVersions(session);
  const [isRead, setRead] = useState(false);
  const [isContinued, setContinued] = useState(false);
  const [isBusy, setBusy] = useState(false);

  async function settle(run: () => Promise<string | null>): Promise<void> {
    setBusy(true);
    const isWanted = beginOpening();
    const docId = await run();
    setBusy(false);
    if (docId && !isWanted()) return;
    if (docId === session.docId) location.reload();
    else if (docId) openDocument(docId, { ...place, name: session.fileName });
    else notifyEditor('imageEditor:conflict.failed', { type: 'error' });
  }

  const openSaved = () => settle(async () => ((await session.setAside()) ? session.docId : null));

  const lost = left && [
    ...LOSSES.map((loss) => left[loss] > 0 && t(`left.${loss}`, { count: left[loss] })),
    left.scale < 1 && t('left.scale', { percent: Math.round(left.scale * 100) }),
  ];
  return (
    <div className={styles.notices} onPointerDown={(event) => event.stopPropagation()}>
      {status === 'conflict' && (
        <div className={styles.notice} role="alert">
          <span>{t(isAccessLost ? 'conflict.accessLost' : 'conflict.title')}</span>
          {!isAccessLost && (
            <Button size="sm" busy={isBusy} onClick={() => void openSaved()}>
              {t('conflict.theirs')}
            </Button>
          )}
          <Button size="sm" variant="primary" busy={isBusy} onClick={() => void settle(session.saveAsCopy)}>
            {t('conflict.copy')}
          </Button>
        </div>
      )}
      {hasEarlierEdits && status === 'unsaved' && !isContinued && (
        <div className={styles.notice} role="status">
          <span>{t('notices.editsReopened')}</span>
          <Button size="sm" busy={isBusy} onClick={() => void openSaved()}>
            {t('conflict.theirs')}
          </Button>
          <Button size="sm" onClick={() => setContinued(true)}>
            {t('common:actions.close')}
          </Button>
        </div>
      )}
      <SaveFailure session={session} place={place} />
      {lost && !isRead && (
        <div className={styles.notice} role="status">
          <span>{`${t('left.title')} ${lost.filter(Boolean).join(', ')}`}</span>
          <Button size="sm" onClick={() => setRead(true)}>
            {t('common:actions.close')}
          </Button>
        </div>
      )}
    </div>
  );
}
