/** Shows the pages, sheets, slides and office files of all projects in a space. */
import { FileText, PencilLine, Plus, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibrarySpace } from '../../../shared/fileLibrary/libraryFiles.ts';
import { CopyItemDialog, copyTargetsOf, ProjectDialog } from '../../documents/items/CopyItemDialog.tsx';
import { TrashButton } from '../../documents/items/TrashButton.tsx';
import { OfficeIcon } from '../../documents/office/OfficeIcon.tsx';
import { beginOpening } from '../../platform/pages/navigation.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import {
  ActionMenu,
  addToast,
  Button,
  ListState,
  type MenuAnchor,
  type MenuGroup,
  Message,
  PointMenu,
  SearchField,
  Select,
} from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import { useTopOfNewResults } from '../../ui/windowing.ts';
import { CategoryBar } from '../files/CategoryBar.tsx';
import { categoryCommands } from '../files/categoryCommands.ts';
import { DOCUMENT_DRAG_TYPE, dragDocuments, readDraggedDocuments } from '../files/draggedFiles.ts';
import styles from '../files/FileBrowser.module.css';
import { moveMenu } from '../files/fileMenu.ts';
import { LibraryRows } from '../files/LibraryRows.tsx';
import { fileLibraryRequest, notifyOnFailure } from '../files/libraryCalls.ts';
import { useChanges } from '../files/useChanges.ts';
import { useFileSelection } from '../files/useFileSelection.ts';
import { DOCUMENT_ICONS, titleOf, typeOf } from './documentLook.ts';
import {
  DOCUMENT_KINDS,
  DOCUMENT_ORDERS,
  type DocumentFilter,
  isOfCategory,
  listDocuments,
  type MaterialRow,
} from './documentRows.ts';
import { listDeletedDocuments, removeDocuments, renameDocument, restoreDocument } from './homeDocuments.ts';
import { copyDocument, findHomeProject, NEW_DOCUMENTS, type NewDocument, openDocument } from './newDocuments.ts';
import { readDocuments } from './readDocuments.ts';

export function DocumentBrowser({ space }: { space: LibrarySpace }) {
  const { t, i18n } = useTranslation(['fileLibrary', 'officeFiles', 'pages', 'sheets', 'slideCards', 'markup']);
  const [documents, reload] = useLoaded(() => readDocuments(space));
  const change = useChanges(reload);
  const [filter, setFilter] = useState<Omit<DocumentFilter, 'language'>>({
    search: '',
    kind: 'all',
    category: '',
    boardId: '',
    order: 'recent',
  });
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useTopOfNewResults(scroller, filter);
  const [menu, setMenu] = useState<{ file: MaterialRow; anchor: MenuAnchor } | null>(null);
  const [creating, setCreating] = useState<NewDocument | null>(null);
  const [copying, setCopying] = useState<MaterialRow | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const { rows = [], categories = [], writable = false } = documents.status === 'ready' ? documents.value : {};
  const category =
    categories.some(({ id }) => id === filter.category) || !filter.category.includes('-') ? filter.category : '';
  const shown = useMemo(
    () => listDocuments(rows, { ...filter, category, language: i18n.language }),
    [rows, filter, category, i18n.language],
  );
  const selection = useFileSelection(shown);
  const narrow = (next: Partial<DocumentFilter>) => setFilter((held) => ({ ...held, ...next }));
  const projects = space.boards.filter(({ home }) => !home);
  const homeId = space.boards.find(({ home }) => home)?.id;

  async function move(chosen: readonly MaterialRow[], target: { id: string | null; name: string }): Promise<void> {
    const pages = chosen.filter(({ kind }) => kind === 'doc');
    const moved = pages.filter(({ categoryId }) => categoryId !== target.id);
    if (pages.length === 0) addToast({ message: t('documents.notMoved'), replaceKey: 'file-library' });
    if (moved.length === 0) return;
    const isMoved = await change(async () => {
      for (const { documentId } of moved) {
        await fileLibraryRequest('page', { pageId: documentId, categoryId: target.id });
      }
    });
    if (!isMoved) return;
    if (moved.some(({ id }) => selection.has(id))) selection.clear();
    addToast({ message: t('documents.moved', { count: moved.length, name: target.name }) });
  }

  async function create(kind: NewDocument): Promise<void> {
    if (filter.boardId) return NEW_DOCUMENTS[kind](filter.boardId);
    if (space.space !== 'personal') return setCreating(kind);
    const isWanted = beginOpening();
    const home = await notifyOnFailure(findHomeProject());
    if (home && isWanted()) await NEW_DOCUMENTS[kind](home);
  }

  const createButton = writable && (
    <ActionMenu
      groups={(): MenuGroup[] => [
        {
          entries: [
            { label: t('pages:create'), icon: DOCUMENT_ICONS.doc, run: () => void create('doc') },
            { label: t('sheets:create'), icon: DOCUMENT_ICONS.sheet, run: () => void create('sheet') },
            { label: t('slideCards:create'), icon: DOCUMENT_ICONS.slide, run: () => void create('slide') },
          ],
        },
      ]}
    >
      <Button icon={Plus}>{t('documents.create')}</Button>
    </ActionMenu>
  );
  /** Pages, and documents in a project, are renamed and deleted where they are edited. */
  const canChange = (row: MaterialRow) => writable && row.boardId === homeId && row.kind !== 'doc';
  const remove = (chosen: readonly MaterialRow[]) => {
    const removable = chosen.filter(canChange);
    // Otherwise, the question names fewer documents than are selected, and Delete alone seems to be broken.
    if (writable && removable.length < chosen.length) {
      addToast({ message: t('documents.notRemoved'), replaceKey: 'file-library' });
    }
    void removeDocuments(removable).then(reload);
  };
  const withSelection = (row: MaterialRow) => (selection.has(row.id) ? selection.files : [row]);
  const menuOf = (row: MaterialRow): MenuGroup[] => [
    {
      entries: [
        { label: t('open'), run: () => openDocument(row) },
        // Documents without a project could not be added to one otherwise.
        writable && copyTargetsOf(row).length > 0 && { label: t('pages:copy.toProject'), run: () => setCopying(row) },
      ],
    },
    ...(writable && row.kind === 'doc' && categories.length > 0
      ? moveMenu(categories, (target) => void move(withSelection(row), target))
      : []),
    ...(canChange(row)
      ? [
          { entries: [{ label: t('rename'), icon: PencilLine, shortcut: 'F2', run: () => setRenaming(row.id) }] },
          {
            entries: [
              {
                label: t('remove'),
                icon: Trash2,
                shortcut: 'Delete',
                danger: true,
                run: () => remove(withSelection(row)),
              },
            ],
          },
        ]
      : []),
  ];

  async function rename(row: MaterialRow, name: string | null): Promise<void> {
    setRenaming(null);
    if (!name || name === row.name) return;
    await renameDocument(row, name);
    await reload();
  }

  return (
    <div className={styles.browser}>
      <header className={styles.tools}>
        <SearchField
          className={styles.search}
          label={t('documents.search')}
          value={filter.search}
          onChange={(search) => narrow({ search })}
        />
        <Select
          className={styles.filter}
          aria-label={t('documents.project')}
          allowDeselect={false}
          data={[
            { value: '', label: t('documents.allProjects') },
            ...projects.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          value={filter.boardId}
          onChange={(boardId) => narrow({ boardId: boardId ?? '' })}
        />
        <Select
          className={styles.filter}
          aria-label={t('documents.kinds.label')}
          allowDeselect={false}
          data={(['all', ...DOCUMENT_KINDS] as const).map((value) => ({
            value,
            label: t(`documents.kinds.${value}`),
          }))}
          value={filter.kind}
          onChange={(kind) => narrow({ kind: DOCUMENT_KINDS.find((known) => known === kind) ?? 'all' })}
        />
        <Select
          className={styles.filter}
          aria-label={t('orders.label')}
          allowDeselect={false}
          data={DOCUMENT_ORDERS.map((value) => ({ value, label: t(`documents.orders.${value}`) }))}
          value={filter.order}
          onChange={(order) => narrow({ order: DOCUMENT_ORDERS.find((known) => known === order) ?? 'recent' })}
        />
        {writable && homeId && (
          <TrashButton
            texts={{
              title: t('documents.trash.title'),
              empty: t('documents.trash.empty'),
              failed: t('documents.trash.failed'),
            }}
            titleOf={({ title }) => title || t('documents.untitled')}
            list={() => listDeletedDocuments(homeId)}
            restore={(item) => restoreDocument(item).then(reload)}
          />
        )}
        {createButton}
      </header>
      {documents.status === 'ready' && (
        <CategoryBar
          countOf={(id) => rows.filter((row) => isOfCategory(row, id)).length}
          categories={categories}
          shown={category}
          onShow={(next) => narrow({ category: next })}
          commands={
            writable ? categoryCommands({ space: space.space, purpose: 'documents' }, categories, change) : null
          }
          dragType={DOCUMENT_DRAG_TYPE}
          onDrop={(transfer, target) => {
            const ids = readDraggedDocuments(transfer);
            void move(
              rows.filter(({ id }) => ids.has(id)),
              target,
            );
          }}
        />
      )}
      <div className={styles.scroller} ref={setScroller}>
        <ListState
          status={documents.status}
          failure={t('documents.failed')}
          onRetry={() => void reload()}
          isEmpty={shown.length === 0}
          empty={
            rows.length > 0 ? (
              <Message title={t('nothingFound')} />
            ) : (
              <Message icon={FileText} title={t('documents.empty')} detail={t('documents.detail')}>
                {createButton}
              </Message>
            )
          }
        >
          <LibraryRows
            label={t('views.documents')}
            rows={shown}
            scroller={scroller}
            selection={selection}
            pictureOf={pictureOf}
            titleOf={titleOf}
            detailsOf={(row) => [typeOf(row), row.boardName, row.at > 0 && timeAgo(row.at, i18n.language)]}
            nameFieldOf={(row) =>
              renaming === row.id && (
                <InlineName
                  name={row.name}
                  label={t('nameOf', { name: titleOf(row) })}
                  onDone={(name) => void rename(row, name)}
                />
              )
            }
            menuLabelOf={({ name }) => t('more', { name })}
            menuOf={menu?.file.id ?? null}
            onMenu={setMenu}
            onOpen={openDocument}
            onRename={(row) => canChange(row) && setRenaming(row.id)}
            onRemove={remove}
            onDrag={(dragged, transfer) =>
              dragDocuments(
                dragged.map(({ id }) => id),
                transfer,
              )
            }
          />
        </ListState>
      </div>
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => (menu ? menuOf(menu.file) : [])}
      />
      {copying && (
        <CopyItemDialog
          boardId={copying.boardId}
          onChoose={(target) => void copyDocument(copying, target).then(reload)}
          onClose={() => setCopying(null)}
        />
      )}
      {creating && (
        <ProjectDialog
          title={t('documents.createIn')}
          targets={projects}
          onChoose={({ id }) => void NEW_DOCUMENTS[creating](id)}
          onClose={() => setCreating(null)}
        />
      )}
    </div>
  );
}

function pictureOf({ kind, officeKind, icon }: MaterialRow) {
  if (officeKind) return <OfficeIcon kind={officeKind} />;
  if (icon) return icon;
  const Icon = DOCUMENT_ICONS[kind];
  return <Icon size={18} strokeWidth={1.4} aria-hidden />;
}
