import { Box, DraftingCompass, File, FileText, Film, Image, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { sizeText } from '../../board/files/documentNode.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import type { MenuAnchor } from '../../ui/index.ts';
import { MoreButton } from '../../ui/rowControls.tsx';
import { timeAgo } from '../../ui/timeAgo.ts';
import { useListWindow } from '../../ui/windowing.ts';
import { FILE_DRAG_TYPE } from './draggedFiles.ts';
import styles from './FileRows.module.css';
import { type FileKind, kindOfFile, splitName } from './fileList.ts';
import { callFileLibrary } from './libraryCalls.ts';
import { openLibraryFile } from './openLibraryFile.ts';
import type { FileSelection } from './useFileSelection.ts';

const SHAPE = { height: 52, gap: 0 };

export const KIND_ICONS: Readonly<Record<FileKind, LucideIcon>> = {
  cad: DraftingCompass,
  model: Box,
  media: Film,
  document: FileText,
  image: Image,
  other: File,
};

export interface FileRowsProps {
  files: readonly LibraryFile[];
  scroller: HTMLElement | null;
  selection: FileSelection;
  writable: boolean;
  showsProjects: boolean;
  naming: string | null;
  menuOf: string | null;
  onMenu: (menu: { file: LibraryFile; anchor: MenuAnchor } | null) => void;
  onRename: (id: string) => void;
  onRemove: (files: readonly LibraryFile[]) => void;
  onNamed: (file: LibraryFile, stem: string | null) => void;
}

export function FileRows(props: FileRowsProps) {
  const { files, scroller, selection, writable, menuOf, naming, showsProjects } = props;
  const { t } = useTranslation('fileLibrary');
  const list = useRef<HTMLUListElement>(null);
  const drawn = useListWindow(scroller, list, SHAPE, files.length);
  const visible = files.slice(drawn.from, drawn.to);
  const pictures = useCardPictures(visible);
  const [focused, setFocused] = useState<number | null>(null);
  /** A row far away is drawn first and focused then. */
  useLayoutEffect(() => {
    const row = focused === null ? null : list.current?.querySelector<HTMLElement>(`[data-entry="${focused}"]`);
    row?.focus({ preventScroll: true });
    if (row) setFocused(null);
  });

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const position = Number((event.target as HTMLElement).dataset.entry ?? Number.NaN);
    const file = files[position];
    if (!file || event.ctrlKey || event.metaKey || event.altKey) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      const next = Math.min(Math.max(position + step, 0), files.length - 1);
      drawn.showEntry(next);
      setFocused(next);
    } else if (event.key === ' ') selection.press(file, { isRange: event.shiftKey, isToggle: true });
    else if (event.key === 'Enter') openLibraryFile(file);
    else if (event.key === 'F2' && writable) props.onRename(file.id);
    else if (event.key === 'Delete' && writable) {
      props.onRemove(selection.has(file.id) ? selection.files : [file]);
    } else if (event.key === 'Escape' && selection.files.length) selection.clear();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <ul
      ref={list}
      className={styles.list}
      aria-label={t('title')}
      style={{ height: drawn.height, paddingTop: drawn.offset }}
      onKeyDown={onKeyDown}
    >
      {visible.map((file, index) => {
        const isSelected = selection.has(file.id);
        return (
          <li key={file.id} className={styles.row} data-selected={isSelected || undefined}>
            {naming === file.id ? (
              <Naming file={file} onDone={(stem) => props.onNamed(file, stem)} />
            ) : (
              <button
                type="button"
                className={styles.file}
                data-entry={drawn.from + index}
                aria-pressed={isSelected}
                draggable={writable}
                onDragStart={({ dataTransfer }) => {
                  const dragged = isSelected ? selection.files : [file];
                  dataTransfer.setData(FILE_DRAG_TYPE, JSON.stringify(dragged.map(({ id }) => id)));
                }}
                onClick={(event) =>
                  selection.press(file, { isRange: event.shiftKey, isToggle: event.ctrlKey || event.metaKey })
                }
                onDoubleClick={() => openLibraryFile(file)}
                onContextMenu={(event) => {
                  event.preventDefault();
                  const anchor = { x: event.clientX, y: event.clientY, returnFocus: event.currentTarget };
                  props.onMenu({ file, anchor });
                }}
              >
                <Picture file={file} url={pictures.get(file.id)} />
                <Facts file={file} showsProject={showsProjects} />
              </button>
            )}
            <MoreButton
              label={t('more', { name: file.name })}
              isOpen={menuOf === file.id}
              onOpen={(anchor) => props.onMenu({ file, anchor })}
              onClose={() => props.onMenu(null)}
            />
          </li>
        );
      })}
    </ul>
  );
}

function Naming({ file, onDone }: { file: LibraryFile; onDone: (stem: string | null) => void }) {
  const { t } = useTranslation('fileLibrary');
  const { stem, ending } = splitName(file.name);
  return (
    <span className={styles.naming}>
      <InlineName name={stem} label={t('nameOf', { name: file.name })} maxLength={200} onDone={onDone} />
      {ending}
    </span>
  );
}

function Picture({ file: { name }, url }: { file: LibraryFile; url: string | undefined }) {
  const Icon = KIND_ICONS[kindOfFile(name)];
  return (
    <span className={styles.picture}>
      {url ? <img src={url} alt="" draggable={false} /> : <Icon size={18} strokeWidth={1.4} aria-hidden />}
    </span>
  );
}

function Facts({ file, showsProject }: { file: LibraryFile; showsProject: boolean }) {
  const { i18n } = useTranslation();
  const { name, boardName, sizeBytes, createdAt } = file;
  const details = [showsProject && boardName, sizeText(sizeBytes), timeAgo(Date.parse(createdAt), i18n.language)];
  return (
    <span className={styles.facts}>
      <span title={name}>{name}</span>
      <span className={styles.details}>{details.filter(Boolean).join(' · ')}</span>
    </span>
  );
}

/** The addresses of the pictures that the server has for these files. */
function useCardPictures(visible: readonly LibraryFile[]): ReadonlyMap<string, string> {
  const [pictures, setPictures] = useState<ReadonlyMap<string, string>>(new Map());
  const asked = useRef(new Set<string>());
  useEffect(() => {
    const userId = currentExpectedUserId();
    const wanted = visible.filter(({ id, hasPreview }) => hasPreview && !asked.current.has(id)).slice(0, 200);
    if (!userId || wanted.length === 0) return;
    for (const { id } of wanted) asked.current.add(id);
    const items = wanted.map(({ boardId, id }) => ({ boardId, id }));
    callFileLibrary('file-library:previews', { userId, items }).then(
      ({ ready }) => setPictures((held) => new Map([...held, ...ready.map(({ id, url }) => [id, url] as const)])),
      (error) => console.warn('[file-library] card pictures could not be loaded:', error),
    );
  });
  return pictures;
}
