import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryFile, LibrarySpace } from '../../../shared/fileLibrary/libraryFiles.ts';
import { ProjectDialog } from '../../documents/items/CopyItemDialog.tsx';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { ListState, Message, SegmentedControl, Select } from '../../ui/index.ts';
import { DocumentBrowser } from '../materials/DocumentBrowser.tsx';
import { CopyFilesDialog } from './CopyFilesDialog.tsx';
import { FileBrowser } from './FileBrowser.tsx';
import styles from './FilesPage.module.css';
import { readSpaces } from './readSpaces.ts';
import { chooseUploads, dropUploads } from './transfers.ts';

const VIEWS = ['files', 'documents'] as const;

/** Shows the files or the documents of all projects in the selected space. */
export default function FilesPage({ params: { view } }: PageProps) {
  const { t } = useTranslation('fileLibrary');
  const [spaces, reload] = useLoaded(readSpaces);
  // The user may join or leave a team meanwhile.
  useReturnToWindow(reload);
  const [chosen, setChosen] = useState<string | null>(null);
  const shown = view === 'documents' ? view : 'files';
  const all = spaces.status === 'ready' ? spaces.value : [];
  // Nothing can be uploaded to a space without projects, so start with the team's if the user has only those.
  const space =
    all.find((one) => one.space === chosen) ?? all.find(({ boards }) => boards.some(({ home }) => !home)) ?? all[0];
  return (
    <div className={styles.page}>
      <header className={styles.header}>
        <h1>{t(`views.${shown}`)}</h1>
        <SegmentedControl
          aria-label={t('views.label')}
          data={VIEWS.map((value) => ({ value, label: t(`views.${value}`) }))}
          value={shown}
          onChange={(next) => openPage('files', { view: next })}
        />
        {all.length > 1 && (
          <Select
            className={styles.space}
            aria-label={t('spaces.label')}
            allowDeselect={false}
            data={all.map((one) => ({
              value: one.space,
              label: nameOf(one, t('spaces.personal'), t('spaces.shared')),
            }))}
            value={space?.space ?? null}
            onChange={setChosen}
          />
        )}
      </header>
      <ListState
        status={spaces.status}
        failure={t('failed')}
        onRetry={() => void reload()}
        isEmpty={!space}
        empty={<Message title={t('empty')} detail={t('detail')} />}
      >
        {space && shown === 'files' && <FilesOfSpace key={space.space} space={space} />}
        {space && shown === 'documents' && <DocumentBrowser key={space.space} space={space} />}
      </ListState>
    </div>
  );
}

function nameOf({ space, name }: LibrarySpace, personal: string, shared: string): string {
  return name ?? (space === 'shared' ? shared : personal);
}

function FilesOfSpace({ space: { space, boards: all } }: { space: LibrarySpace }) {
  const { t } = useTranslation('fileLibrary');
  const [copied, setCopied] = useState<readonly LibraryFile[] | null>(null);
  /** What to upload after the user has chosen a project. Without files, these are chosen afterwards. */
  const [uploading, setUploading] = useState<{
    categoryId: string | null;
    files?: readonly File[] | undefined;
  } | null>(null);
  const boards = all.filter(({ home }) => !home);
  const [only] = boards;
  return (
    <>
      <FileBrowser
        place={{ space }}
        project={boards.length === 1 && only ? only : null}
        onChooseProject={boards.length > 0 ? (categoryId, files) => setUploading({ categoryId, files }) : undefined}
        onCopy={setCopied}
        showsProjects
      />
      {uploading && (
        <ProjectDialog
          title={t('uploadTo')}
          targets={boards}
          onChoose={({ id, name }) => {
            setUploading(null);
            // Shared projects have different owners, and the server refuses the category of another owner.
            const categoryId = space === 'shared' ? null : uploading.categoryId;
            const target = { boardId: id, boardName: name, categoryId };
            void (uploading.files ? dropUploads(target, uploading.files) : chooseUploads(target));
          }}
          onClose={() => setUploading(null)}
        />
      )}
      {copied && <CopyFilesDialog files={copied} onClose={() => setCopied(null)} />}
    </>
  );
}
