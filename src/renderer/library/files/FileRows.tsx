import { Box, DraftingCompass, File, FileText, Film, Image, type LucideIcon } from 'lucide-react';
import { useCallback, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { sizeText } from '../../board/files/documentNode.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import type { MenuAnchor } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import { dragFiles } from './draggedFiles.ts';
import { type FileKind, kindOfFile, splitName } from './fileList.ts';
import styles from './LibraryRows.module.css';
import { LibraryRows } from './LibraryRows.tsx';
import { callFileLibrary } from './libraryCalls.ts';
import { openLibraryFile } from './openLibraryFile.ts';
import type { FileSelection } from './useFileSelection.ts';

export const KIND_ICONS: Readonly<Record<FileKind, LucideIcon>> = {
  cad: DraftingCompass,
  model: Box,
  media: Film,
  document: FileText,
  image: Image,
  other: File,
};

/** The file that is being renamed. */
export interface FileNaming {
  id: string;
  /** The new name without its extension, if it was entered before but could not be saved. */
  stem?: string | null;
}

export interface FileRowsProps {
  files: readonly LibraryFile[];
  scroller: HTMLElement | null;
  selection: FileSelection<LibraryFile>;
  writable: boolean;
  showsProjects: boolean;
  naming: FileNaming | null;
  menuOf: string | null;
  onMenu: (menu: { file: LibraryFile; anchor: MenuAnchor } | null) => void;
  onRename: (file: LibraryFile) => void;
  onRemove: (files: readonly LibraryFile[]) => void;
  onNamed: (file: LibraryFile, stem: string | null, isEntered: boolean) => void;
}

export function FileRows(props: FileRowsProps) {
  const { files, writable, naming, showsProjects } = props;
  const { t, i18n } = useTranslation('fileLibrary');
  const { pictures, load } = useCardPictures();
  return (
    <LibraryRows
      label={t('title')}
      rows={files}
      scroller={props.scroller}
      selection={props.selection}
      pictureOf={(file) => <Picture file={file} url={pictures.get(file.id)} />}
      detailsOf={({ boardName, sizeBytes, createdAt }) => [
        showsProjects && boardName,
        sizeText(sizeBytes),
        timeAgo(Date.parse(createdAt), i18n.language),
      ]}
      nameFieldOf={(file) =>
        naming?.id === file.id && (
          <Naming
            file={file}
            entered={naming.stem}
            onDone={(stem, isEntered) => props.onNamed(file, stem, isEntered)}
          />
        )
      }
      menuLabelOf={({ name }) => t('more', { name })}
      menuOf={props.menuOf}
      onMenu={props.onMenu}
      onOpen={openLibraryFile}
      onDrag={dragFiles}
      onRename={writable ? props.onRename : undefined}
      onRemove={writable ? props.onRemove : undefined}
      onDrawn={load}
    />
  );
}

interface NamingProps {
  file: LibraryFile;
  entered: FileNaming['stem'];
  onDone: (stem: string | null, isEntered: boolean) => void;
}

function Naming({ file, entered, onDone }: NamingProps) {
  const { t } = useTranslation('fileLibrary');
  const { stem, ending } = splitName(file.name);
  return (
    <span className={styles.naming}>
      <InlineName name={entered ?? stem} label={t('nameOf', { name: file.name })} maxLength={200} onDone={onDone} />
      {ending}
    </span>
  );
}

function Picture({ file: { name }, url }: { file: LibraryFile; url: string | undefined }) {
  const Icon = KIND_ICONS[kindOfFile(name)];
  return url ? <img src={url} alt="" draggable={false} /> : <Icon size={18} strokeWidth={1.4} aria-hidden />;
}

/** Loads the thumbnails that the server has for the rendered files. */
function useCardPictures() {
  const [pictures, setPictures] = useState<ReadonlyMap<string, string>>(new Map());
  const asked = useRef(new Set<string>());
  const load = useCallback((drawn: readonly LibraryFile[]) => {
    const userId = currentExpectedUserId();
    const wanted = drawn.filter(({ id, hasPreview }) => hasPreview && !asked.current.has(id)).slice(0, 200);
    if (!userId || wanted.length === 0) return;
    for (const { id } of wanted) asked.current.add(id);
    const items = wanted.map(({ boardId, id }) => ({ boardId, id }));
    callFileLibrary('file-library:previews', { userId, items }).then(
      ({ ready }) => setPictures((held) => new Map([...held, ...ready.map(({ id, url }) => [id, url] as const)])),
      (error) => console.warn('[file-library] card pictures could not be loaded:', error),
    );
  }, []);
  return { pictures, load };
}
