import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryCategory, LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { ContextMenu, confirm, IconButton } from '../../ui/index.ts';
import styles from './CategoryBar.module.css';
import { FILE_DRAG_TYPE, readDraggedIds } from './draggedFiles.ts';
import { isInCategory, UNCATEGORIZED } from './fileList.ts';
import type { LibraryCommands } from './libraryContent.ts';

export interface CategoryBarProps {
  files: readonly LibraryFile[];
  categories: readonly LibraryCategory[];
  shown: string;
  onShow: (category: string) => void;
  /** Null where the account may only read. */
  boardId: string | null;
  library: LibraryCommands;
}

/** Shows the files of one category. Files that are dropped on a category move there. */
export function CategoryBar({ files, categories, shown, onShow, boardId, library }: CategoryBarProps) {
  const { t } = useTranslation('fileLibrary');
  const [naming, setNaming] = useState<string | null>(null);
  if (files.length === 0 && categories.length === 0) return null;
  const entries = [
    { id: '', name: t('categories.all') },
    { id: UNCATEGORIZED, name: t('categories.none') },
    ...categories,
  ];

  async function remove(category: LibraryCategory): Promise<void> {
    const agreed = await confirm({
      title: t('categories.removeQuestion', { name: category.name }),
      message: t('categories.removeDetail'),
      confirmLabel: t('categories.remove'),
      danger: true,
    });
    if (agreed && boardId) await library.removeCategory(boardId, category);
  }

  return (
    <ul className={styles.bar} aria-label={t('categories.label')}>
      {entries.map((entry) => {
        const category = 'revision' in entry ? entry : null;
        if (category && naming === category.id) {
          return (
            <li key={entry.id}>
              <InlineName
                name={category.name}
                label={t('categories.rename')}
                maxLength={80}
                onDone={(name) => {
                  setNaming(null);
                  if (name && name !== category.name && boardId) void library.renameCategory(boardId, category, name);
                }}
              />
            </li>
          );
        }
        return (
          <ContextMenu
            key={entry.id}
            disabled={!category || !boardId}
            groups={() => [
              {
                entries: [
                  { label: t('categories.rename'), icon: Pencil, run: () => setNaming(entry.id) },
                  {
                    ...{ label: t('categories.remove'), icon: Trash2, danger: true },
                    run: () => category && void remove(category),
                  },
                ],
              },
            ]}
          >
            <li>
              <button
                type="button"
                className={styles.category}
                aria-pressed={shown === entry.id}
                onClick={() => onShow(entry.id)}
                onDragOver={(event) => {
                  if (boardId && entry.id && event.dataTransfer.types.includes(FILE_DRAG_TYPE)) event.preventDefault();
                }}
                onDrop={(event) => {
                  const ids = readDraggedIds(event.dataTransfer);
                  if (!ids.size || !entry.id) return;
                  event.preventDefault();
                  const moved = files.filter(({ id }) => ids.has(id));
                  void library.move(moved, { id: category?.id ?? null, name: entry.name });
                }}
              >
                {entry.name}
                <span>{files.filter((file) => isInCategory(file, entry.id)).length}</span>
              </button>
            </li>
          </ContextMenu>
        );
      })}
      {boardId && (
        <li>
          {naming === 'new' ? (
            <InlineName
              name=""
              label={t('categories.name')}
              maxLength={80}
              onDone={(name) => {
                setNaming(null);
                if (name) void library.createCategory(boardId, name);
              }}
            />
          ) : (
            <IconButton icon={Plus} size="sm" label={t('categories.create')} onClick={() => setNaming('new')} />
          )}
        </li>
      )}
    </ul>
  );
}
