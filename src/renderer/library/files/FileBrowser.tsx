/** The files of a project or of a space, with search, upload, categories, renaming, download and deletion. */
import { Copy, Download, FolderArchive, FolderInput, FolderUp, Trash2, Upload, X } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { pickFolderFiles } from '../../bridge/index.ts';
import { TrashDialog } from '../../documents/items/TrashDialog.tsx';
import {
  Button,
  IconButton,
  ListState,
  type MenuAnchor,
  Message,
  PointMenu,
  SearchField,
  Select,
} from '../../ui/index.ts';
import { useTopOfNewResults } from '../../ui/windowing.ts';
import { CategoryBar } from './CategoryBar.tsx';
import { FILE_DRAG_TYPE, readDraggedFiles } from './draggedFiles.ts';
import styles from './FileBrowser.module.css';
import { type FileNaming, FileRows } from './FileRows.tsx';
import { FILE_KINDS, FILE_ORDERS, type FileFilter, isInCategory, listFiles, renamed } from './fileList.ts';
import { fileMenu, moveMenu } from './fileMenu.ts';
import { type LibraryPlace, useLibraryContent } from './libraryContent.ts';
import { SlidesFromFile } from './SlidesFromFile.tsx';
import { chooseUploads, downloadFiles, dropUploads, type UploadPlace } from './transfers.ts';
import { useFileSelection } from './useFileSelection.ts';

export interface FileBrowserProps {
  place: LibraryPlace;
  /** The project that new files are uploaded to; null if the user has to choose one first. */
  project: { id: string; name: string } | null;
  /**
   * Undefined if there is no project to choose from. Called without files if the user chooses them after the project.
   */
  onChooseProject?: ((categoryId: string | null, files?: readonly File[]) => void) | undefined;
  onPutOnBoard?: (file: LibraryFile) => void;
  onCopy: (files: readonly LibraryFile[]) => void;
  /** Called with the whole list when it was read, and after each change. It must stay the same between renders. */
  onRead?: (files: readonly LibraryFile[]) => void;
  /** Shows the project name of each file. */
  showsProjects?: boolean;
  tools?: ReactNode;
}

/**
 * `listFiles` narrows the content of the library to `shown`, and the rows and the selection work
 * on that list. The category counts and drops on a category use the complete `files` list, so a
 * search does not change them.
 */
export function FileBrowser(props: FileBrowserProps) {
  const { place, project, onChooseProject, onPutOnBoard, onCopy, onRead, showsProjects = false, tools } = props;
  const { t, i18n } = useTranslation('fileLibrary');
  const library = useLibraryContent(place);
  const { content } = library;
  // The language and the search in project names are left out, because they are added from their
  // current values whenever the list is calculated.
  const [filter, setFilter] = useState<Omit<FileFilter, 'language' | 'searchesProjects'>>({
    search: '',
    kind: 'all',
    category: '',
    order: 'recent',
  });
  // The element is kept in state instead of a ref, so that the browser renders again once it
  // exists and passes it on to the rows.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useTopOfNewResults(scroller, filter);
  const [menu, setMenu] = useState<{ file: LibraryFile; anchor: MenuAnchor } | null>(null);
  const [moving, setMoving] = useState<MenuAnchor | null>(null);
  // The file whose name is being edited. `stem` is only set when the field opens again after a
  // failed attempt, and holds the text that was typed then.
  const [naming, setNaming] = useState<FileNaming | null>(null);
  const [isOver, setOver] = useState(false);
  const [imported, setImported] = useState<LibraryFile | null>(null);
  const [isTrashOpen, setTrashOpen] = useState(false);
  // Until the content is ready, the lists are empty and nothing is writable, so the controls for
  // uploading and deleting stay hidden.
  const { files = [], categories = [], writable = false } = content.status === 'ready' ? content.value : {};
  const shown = useMemo(
    () => listFiles(files, { ...filter, language: i18n.language, searchesProjects: showsProjects }),
    [files, filter, i18n.language, showsProjects],
  );
  const selection = useFileSelection(shown);
  const chosen = selection.files;
  // Merges the change into the latest filter, so that several changes within one event don't
  // overwrite each other.
  const narrow = (change: Partial<FileFilter>) => setFilter((held) => ({ ...held, ...change }));
  // Null unless the filter is an existing category. With the filter for all files, new files
  // therefore get no category.
  const categoryId = categories.some(({ id }) => id === filter.category) ? filter.category : null;
  const target = project && { boardId: project.id, boardName: project.name, categoryId };

  // `onRead` is a dependency, so a function that is new in each render would be called again after
  // each render, even without a change in the files.
  useEffect(() => {
    if (content.status === 'ready') onRead?.(content.value.files);
  }, [content, onRead]);

  // Runs after each render, but can't loop: once the filter is empty, it contains no hyphen and
  // the condition is false. The status has to be checked, because the list of categories is also
  // empty while the content is loading, and the selected category would be lost.
  useEffect(() => {
    // Another user may have deleted the selected category.
    if (content.status === 'ready' && filter.category.includes('-') && !categoryId) narrow({ category: '' });
  });

  /** Otherwise, new files seem to be lost until the user clears the search. They are in the open category. */
  const showNewFiles = () => narrow({ search: '', kind: 'all' });
  // The search is only reset if `chooseUploads` reports a result, so it stays as it is otherwise.
  const choose = async (place: UploadPlace) => (await chooseUploads(place)) && showNewFiles();
  // Write access is not enough. There must also be a project to upload to, or a way to choose one.
  const canUpload = writable && (target !== null || onChooseProject !== undefined);
  // Shared by dropped files and the folder button. An empty list changes nothing, not even the
  // filter. If there is no project yet, the parent receives the files together with the open
  // category, so that neither is lost while the user chooses a project.
  const add = (added: readonly File[]) => {
    if (added.length === 0) return;
    showNewFiles();
    if (target) void dropUploads(target, added);
    else onChooseProject?.(categoryId, added);
  };

  // Used by the upload button while there is no project. No files are passed, because the user
  // chooses them after the project.
  const chooseProject = () => {
    showNewFiles();
    onChooseProject?.(categoryId);
  };
  const upload = canUpload && (
    <Button icon={Upload} onClick={() => (target ? void choose(target) : chooseProject())}>
      {t('upload')}
    </Button>
  );
  // The rows, the footer and the context menu share these commands, so an action behaves the same
  // wherever it is started.
  const commands = {
    rename: ({ id }: Pick<LibraryFile, 'id'>) => setNaming({ id }),
    remove: (removed: readonly LibraryFile[]) => {
      // Cleared first, so that the footer no longer offers actions for files that are being
      // removed.
      selection.clear();
      void library.remove(removed);
    },
    copy: onCopy,
    putOnBoard: onPutOnBoard,
    makeSlides: setImported,
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can also be chosen with the button
    <div
      className={styles.browser}
      data-over={isOver || undefined}
      data-takes-folders
      onDragOver={(event) => {
        // The type 'Files' marks files dragged in from outside. The files themselves can't be read
        // before the drop. Without cancelling the event, the browser would not allow a drop here.
        if (!canUpload || !event.dataTransfer.types.includes('Files')) return;
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={(event) => !event.currentTarget.contains(event.relatedTarget as Node | null) && setOver(false)}
      onDrop={(event) => {
        // A drop is not followed by a dragleave event, so the hint has to be hidden here, also if
        // the drop is then ignored.
        setOver(false);
        // Library files dropped on a category bubble up to this handler as well. They carry no
        // files from outside and are ignored here.
        if (!canUpload || event.dataTransfer.files.length === 0) return;
        event.preventDefault();
        // Keeps handlers further out from receiving the same files.
        event.stopPropagation();
        // The files are copied into an array during the event, because the drag data is no longer
        // available afterwards.
        add([...event.dataTransfer.files]);
      }}
    >
      <header className={styles.tools}>
        <SearchField
          className={styles.search}
          label={t('search')}
          value={filter.search}
          onChange={(search) => narrow({ search })}
        />
        {tools}
        <Select
          className={styles.filter}
          aria-label={t('kinds.label')}
          allowDeselect={false}
          data={(['all', ...FILE_KINDS] as const).map((value) => ({ value, label: t(`kinds.${value}`) }))}
          value={filter.kind}
          onChange={(kind) => narrow({ kind: FILE_KINDS.find((known) => known === kind) ?? 'all' })}
        />
        <Select
          className={styles.filter}
          aria-label={t('orders.label')}
          allowDeselect={false}
          data={FILE_ORDERS.map((value) => ({ value, label: t(`orders.${value}`) }))}
          value={filter.order}
          onChange={(order) => narrow({ order: FILE_ORDERS.find((known) => known === order) ?? 'recent' })}
        />
        {writable && (
          <>
            {canUpload && (
              <IconButton icon={FolderUp} label={t('uploadFolder')} onClick={() => void pickFolderFiles().then(add)} />
            )}
            <IconButton icon={Trash2} label={t('removedFiles.title')} onClick={() => setTrashOpen(true)} />
          </>
        )}
        {upload}
      </header>
      {content.status === 'ready' && (
        <CategoryBar
          countOf={(category) => files.filter((file) => isInCategory(file, category)).length}
          categories={categories}
          shown={filter.category}
          onShow={(category) => narrow({ category })}
          commands={writable ? library.categories : null}
          dragType={FILE_DRAG_TYPE}
          onDrop={(transfer, category) => {
            // Only the ids are taken from the drag data. The files to be moved are looked up in
            // the current list, so ids that are not in it have no effect.
            const ids = new Set(readDraggedFiles(transfer).map(({ id }) => id));
            // Dragging a file that is not selected leaves the selection alone. If one of the
            // dragged files is selected, the whole selection is cleared.
            if (chosen.some(({ id }) => ids.has(id))) selection.clear();
            void library.move(
              files.filter(({ id }) => ids.has(id)),
              category,
            );
          }}
        />
      )}
      <div className={styles.scroller} ref={setScroller}>
        <ListState
          status={content.status}
          failure={t('failed')}
          onRetry={() => void library.reload()}
          isEmpty={shown.length === 0}
          empty={
            files.length > 0 ? (
              <Message title={t('nothingFound')} />
            ) : (
              <Message
                icon={FolderArchive}
                title={t('empty')}
                detail={t(writable && !canUpload ? 'noProject' : 'detail')}
              >
                {upload}
              </Message>
            )
          }
        >
          <FileRows
            files={shown}
            scroller={scroller}
            selection={selection}
            writable={writable}
            showsProjects={showsProjects}
            naming={naming}
            menuOf={menu?.file.id ?? null}
            onMenu={setMenu}
            onRename={commands.rename}
            onRemove={commands.remove}
            onNamed={async (file, stem, isEntered) => {
              // Closes the field at once, before the request. `naming` still has the value of this
              // render afterwards, so the next line can compare the typed text with the one that
              // failed before.
              setNaming(null);
              const wasRefused = naming?.stem === stem;
              const name = renamed(file.name, stem);
              // Ends here if there is no new name, or if the renaming succeeds. Suppose that
              // 'Plan' has failed and the field is open again with it: clicking elsewhere gives up
              // without a second request, while Enter tries 'Plan' once more.
              if (!name || (wasRefused && !isEntered) || (await library.rename(file, name))) return;
              // After a click elsewhere, the field would take the focus back, and the next typed text.
              if (isEntered) setNaming((held) => held ?? { id: file.id, stem });
            }}
          />
        </ListState>
      </div>
      <footer className={styles.selection}>
        {chosen.length > 0 && (
          <>
            <span role="status" className={styles.selected}>
              {t('selected', { count: chosen.length })}
            </span>
            <IconButton icon={Download} label={t('download')} onClick={() => void downloadFiles(chosen)} />
            <IconButton icon={Copy} label={t('copyTo')} onClick={() => onCopy(chosen)} />
            {writable && (
              <>
                <IconButton
                  icon={FolderInput}
                  label={t('moveTo')}
                  onClick={({ currentTarget }) => {
                    // The menu opens 4 pixels below the button, aligned with its left edge. If the
                    // button ends at 600, the menu starts at 604. The button is passed along as
                    // the element that gets the focus back.
                    const { left, bottom } = currentTarget.getBoundingClientRect();
                    setMoving({ x: left, y: bottom + 4, returnFocus: currentTarget });
                  }}
                />
                <IconButton icon={Trash2} label={t('remove')} onClick={() => commands.remove(chosen)} />
              </>
            )}
            <IconButton icon={X} label={t('clearSelection')} onClick={selection.clear} />
          </>
        )}
      </footer>
      {isOver && <p className={styles.drop}>{t('dropHere')}</p>}
      {imported && <SlidesFromFile key={imported.id} file={imported} onClose={() => setImported(null)} />}
      {isTrashOpen && (
        <TrashDialog
          texts={{ title: t('removedFiles.title'), empty: t('removedFiles.empty'), failed: t('failed') }}
          titleOf={({ name }) => name}
          list={library.listRemoved}
          restore={async (file) => void (await library.restore(file))}
          onClose={() => setTrashOpen(false)}
        />
      )}
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => (menu ? fileMenu(menu.file, chosen, { writable, ...commands }) : [])}
      />
      <PointMenu
        anchor={moving}
        onClose={() => setMoving(null)}
        groups={() =>
          moveMenu(categories, (category) => {
            // Clearing the selection does not empty `chosen`, which belongs to this render, so the
            // move below still receives the selected files.
            selection.clear();
            void library.move(chosen, category);
          })
        }
      />
    </div>
  );
}
