/*
 * Shows a row of buttons that filter a list by category and, with write access, lets the user
 * create, rename and remove categories. The only state kept here is which name is being typed. The
 * active filter, the counts and the categories come from the parent, which learns of clicks and
 * drops through callbacks and changes its own data. Without `commands`, the buttons still filter,
 * but they accept no drops and offer no editing.
 */
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryCategory } from '../../../shared/fileLibrary/libraryFiles.ts';
import { InlineName } from '../../ui/InlineName.tsx';
import { ContextMenu, confirm, IconButton } from '../../ui/index.ts';
import styles from './CategoryBar.module.css';
import type { CategoryCommands } from './categoryCommands.ts';
import { UNCATEGORIZED } from './fileList.ts';

export interface CategoryBarProps {
  /** Returns the number of files in a category, or of all files if the category is empty. */
  countOf: (category: string) => number;
  categories: readonly LibraryCategory[];
  shown: string;
  onShow: (category: string) => void;
  /** Null if the account has read-only access. */
  commands: CategoryCommands | null;
  /** The type of drag data that can be dropped on a category. */
  dragType: string;
  onDrop: (transfer: DataTransfer, category: { id: string | null; name: string }) => void;
}

/** Filters the files or documents by category. Dropping them on a category moves them there. */
export function CategoryBar({ countOf, categories, shown, onShow, commands, dragType, onDrop }: CategoryBarProps) {
  const { t } = useTranslation('fileLibrary');
  // Holds the id of the category being renamed, 'new' for the field at the end of the bar, or
  // null. One value for both cases means that at most one name field is open.
  const [naming, setNaming] = useState<string | null>(null);
  const hasCategories = categories.length > 0;
  // Without categories, the bar is only useful for creating the first one. That takes at least one
  // file and write access, so 12 files with read-only access still show no bar.
  if (!hasCategories && (countOf('') === 0 || !commands)) return null;
  // The empty id stands for all files. The entry for files without a category is left out while
  // there are no categories, because it would then show the same files as the first entry.
  const entries = [
    { id: '', name: t('categories.all') },
    ...(hasCategories ? [{ id: UNCATEGORIZED, name: t('categories.none') }, ...categories] : []),
  ];

  async function remove(category: LibraryCategory): Promise<void> {
    const agreed = await confirm({
      title: t('categories.removeQuestion', { name: category.name }),
      message: t('categories.removeDetail'),
      confirmLabel: t('categories.remove'),
      danger: true,
    });
    if (agreed) await commands?.remove(category);
  }

  return (
    <ul className={styles.bar} aria-label={t('categories.label')}>
      {entries.map((entry) => {
        // The two entries added above have no `revision`, which tells them apart from stored
        // categories. For them, `category` is null, so they can't be renamed or removed.
        const category = 'revision' in entry ? entry : null;
        if (category && naming === category.id) {
          return (
            <li key={entry.id}>
              <InlineName
                name={category.name}
                label={t('categories.rename')}
                maxLength={80}
                onDone={(name) => {
                  // The field closes before the request is sent, so it doesn't wait for the
                  // answer. An empty or unchanged name sends nothing.
                  setNaming(null);
                  if (name && name !== category.name) void commands?.rename(category, name);
                }}
              />
            </li>
          );
        }
        // The menu is switched off for the two added entries, for read-only access and for
        // categories marked as fixed.
        return (
          <ContextMenu
            key={entry.id}
            disabled={!category || !commands || category.isFixed === true}
            groups={() => [
              {
                entries: [
                  { label: t('categories.rename'), icon: Pencil, run: () => setNaming(entry.id) },
                  {
                    label: t('categories.remove'),
                    icon: Trash2,
                    danger: true,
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
                data-entry
                aria-pressed={shown === entry.id}
                onClick={() => onShow(entry.id)}
                onDragOver={(event) => {
                  // Cancelling this event tells the browser that a drop is allowed here. During
                  // the drag, a page can see only the types of the data, not its content, so the
                  // type has to decide. The entry for all files is no target, because its id is
                  // empty.
                  if (commands && entry.id && event.dataTransfer.types.includes(dragType)) event.preventDefault();
                }}
                onDrop={(event) => {
                  if (!entry.id || !event.dataTransfer.types.includes(dragType)) return;
                  event.preventDefault();
                  // For files without a category, the id is passed as null instead of the id that
                  // the filter uses. The name is still that of the entry.
                  onDrop(event.dataTransfer, { id: category?.id ?? null, name: entry.name });
                }}
              >
                {entry.name}
                <span>{countOf(entry.id)}</span>
              </button>
            </li>
          </ContextMenu>
        );
      })}
      {commands && (
        <li>
          {naming === 'new' ? (
            <InlineName
              name=""
              label={t('categories.name')}
              maxLength={80}
              onDone={(name) => {
                // The field closes in any case. An empty name creates nothing.
                setNaming(null);
                if (name) void commands.create(name);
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
