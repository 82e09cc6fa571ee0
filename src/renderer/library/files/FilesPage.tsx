import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { z } from 'zod';
import { type LibraryFile, type LibrarySpace, librarySpace } from '../../../shared/fileLibrary/libraryFiles.ts';
import { ProjectDialog } from '../../documents/items/CopyItemDialog.tsx';
import { useLoaded } from '../../platform/useLoaded.ts';
import { ListState, Message, Select } from '../../ui/index.ts';
import { CopyFilesDialog } from './CopyFilesDialog.tsx';
import { FileBrowser } from './FileBrowser.tsx';
import styles from './FilesPage.module.css';
import { fileLibraryRequest } from './libraryCalls.ts';
import { chooseUploads } from './transfers.ts';

const spacesAnswer = z.object({ spaces: z.array(librarySpace) });

/** The files of all projects, one space at a time. */
export default function FilesPage() {
  const { t } = useTranslation('fileLibrary');
  const [spaces, reload] = useLoaded(async () => spacesAnswer.parse(await fileLibraryRequest('spaces', {})).spaces);
  const [chosen, setChosen] = useState<string | null>(null);
  const all = spaces.status === 'ready' ? spaces.value : [];
  const space = all.find((one) => one.space === chosen) ?? all[0];
  return (
    <div className={styles.page}>
      <header className={styles.header}>
        <h1>{t('title')}</h1>
        {all.length > 1 && (
          <Select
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
        {space && <FilesOfSpace key={space.space} space={space} />}
      </ListState>
    </div>
  );
}

function nameOf({ space, name }: LibrarySpace, personal: string, shared: string): string {
  return name ?? (space === 'shared' ? shared : personal);
}

function FilesOfSpace({ space: { space, boards } }: { space: LibrarySpace }) {
  const { t } = useTranslation('fileLibrary');
  const [copied, setCopied] = useState<readonly LibraryFile[] | null>(null);
  const [isChoosing, setChoosing] = useState(false);
  const [only] = boards;
  return (
    <>
      <FileBrowser
        place={{ space }}
        project={boards.length === 1 && only ? only : null}
        categoryBoardId={only?.id ?? null}
        onChooseProject={() => setChoosing(true)}
        onCopy={setCopied}
        showsProjects
      />
      {isChoosing && (
        <ProjectDialog
          title={t('uploadTo')}
          targets={boards}
          onChoose={({ id, name }) => {
            setChoosing(false);
            void chooseUploads({ boardId: id, boardName: name, categoryId: null });
          }}
          onClose={() => setChoosing(false)}
        />
      )}
      {copied && <CopyFilesDialog files={copied} onClose={() => setCopied(null)} />}
    </>
  );
}
