/*
 * Shows the items of the 'references' folder group in a dialog, page by page, and puts the picked
 * one into the concept brief. A pick requests the item's details and an asset for it at the same
 * time, and the brief is changed once both have arrived. If either call fails, a toast appears and
 * the dialog stays open for another try. After the dialog has been unmounted, a late result or
 * error is dropped.
 */
import { SearchX } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { groupFolders } from '../../../../shared/library/online/folderGroups.ts';
import { onlineItemName } from '../../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../../shared/library/online/onlineRecords.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { useIsMounted } from '../../../platform/useIsMounted.ts';
import { addToast, Button, Dialog, ListState, Message, SkeletonTiles } from '../../../ui/index.ts';
import { PictureGrid } from '../../kit/source/PictureGrid.tsx';
import { usePages } from '../../kit/source/usePages.ts';
import { ItemPicture } from '../../visualizer/MaterialPicker.tsx';
import { applyDesignReference } from '../brief/designReference.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';

const PAGE = 80;

interface DesignReferencePickerProps {
  editor: ConceptEditor;
  onClose: () => void;
}

/** Lets the user choose a photographed room from the online library. */
export function DesignReferencePicker({ editor, onClose }: DesignReferencePickerProps) {
  const { t, i18n } = useTranslation(['common', 'aiTools']);
  const list = usePages(PAGE, readReferences);
  const [isTaking, setTaking] = useState(false);
  const isOpen = useIsMounted();

  async function take(chosen: OnlineLibraryListItem): Promise<void> {
    const { id, updatedAt } = chosen;
    const name = onlineItemName(chosen, i18n.language);
    setTaking(true);
    try {
      const [{ item }, { assetId }] = await Promise.all([
        invokeMain('online-library:detail', { id }),
        invokeMain('online-library:materialize-reference', { itemId: id, updatedAt }),
      ]);
      // The user may have canceled during the download.
      if (!isOpen.current) return;
      // The calls above take time, so the brief is read through current() at this point. The brief
      // of the render in which the pick began could lack edits made since.
      editor.change(applyDesignReference(editor.current(), item, { assetId, name, boardId: null }, i18n.language));
      onClose();
    } catch (error) {
      if (!isOpen.current) return;
      console.warn('[concept] a design reference could not be read:', messageOf(error));
      addToast({ type: 'error', message: commonFailureTextOr(error, t('conceptToImage.design.failed')) });
      // Failure is what releases the lock. On success it stays set while the dialog closes, so no
      // second pick can start in between.
      setTaking(false);
    }
  }

  return (
    <Dialog open onClose={onClose} title={t('conceptToImage.design.title')} width={720}>
      <ListState
        status={list.status}
        failure={t('conceptToImage.design.failed')}
        onRetry={list.reload}
        skeleton={<SkeletonTiles count={8} minWidth={140} />}
        isEmpty={list.items.length === 0}
        empty={<Message icon={SearchX} title={t('conceptToImage.design.empty')} />}
      >
        <PictureGrid
          pictures={list.items.map((item) => ({
            key: item.id,
            name: onlineItemName(item, i18n.language),
            picture: <ItemPicture item={item} />,
            // Ignores a click while an earlier pick is still loading. Otherwise two picks could
            // both change the brief, and the slower one would win.
            pick: () => void (isTaking || take(item)),
          }))}
        />
        {list.left > 0 && (
          <Button variant="quiet" fullWidth onClick={list.more}>
            {t('aiTools:source.more')}
          </Button>
        )}
      </ListState>
    </Dialog>
  );
}

async function readReferences(offset: number): Promise<{ items: readonly OnlineLibraryListItem[]; total: number }> {
  const [{ folders }, { directCountsByFolderId }] = await Promise.all([
    invokeMain('online-library:list-folders'),
    invokeMain('online-library:item-counts'),
  ]);
  // The group can span several folders, so the items are requested for all its folder ids at once.
  const group = groupFolders(folders, directCountsByFolderId).find(({ id }) => id === 'references');
  // A missing group counts as an empty list, so the dialog shows its empty message and not a
  // failure.
  if (!group) return { items: [], total: 0 };
  // The offset counts items, not pages, and the limit has to match the page size given to
  // usePages.
  return invokeMain('online-library:list-items', { folderIds: group.folderIds, limit: PAGE, offset });
}
