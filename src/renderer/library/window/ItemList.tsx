/*
 * Fills the grid of library items and turns each card's gestures into calls on its props. The rows
 * come from the shared `itemList` store, and `ItemGrid` reports back through `itemList.see`. The
 * open menu, the item being renamed and the selection are held by the parent, so each card's state
 * is derived by comparing its id with them.
 */
import { useStore } from 'zustand';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import type { MenuAnchor } from '../../ui/index.ts';
import { useUnchangedWhileRenaming } from '../../ui/renaming.ts';
import { ItemCard } from './ItemCard.tsx';
import { ItemGrid } from './ItemGrid.tsx';
import { renameItem } from './itemCommands.ts';
import { itemList, removals } from './libraryStore.ts';
import { type ItemSelection, pressHandler } from './useItemSelection.ts';

interface ItemListProps {
  label: string;
  /** The scrolling element. The list itself is as high as all of its items. */
  scroller: HTMLElement | null;
  selection: ItemSelection<LibraryItem>;
  /** The item whose menu is open. */
  menuOf: string | null;
  naming: string | null;
  onNaming: (itemId: string | null) => void;
  onMenu: (menu: { item: LibraryItem; anchor: MenuAnchor } | null) => void;
  onPut: (items: readonly LibraryItem[]) => void;
  onRemove: (items: readonly LibraryItem[]) => void;
}

export function ItemList(props: ItemListProps) {
  const { label, scroller, selection, menuOf, naming, onNaming, onMenu, onPut, onRemove } = props;
  const { total, items } = useUnchangedWhileRenaming(useStore(itemList.store));
  // The selector picks just `ids`, so other changes in this store don't render the list again.
  const removed = useStore(removals, ({ ids }) => ids);
  return (
    <ItemGrid
      label={label}
      scroller={scroller}
      total={total}
      items={items}
      selection={selection}
      onSeen={itemList.see}
      onPut={onPut}
      onKey={({ key }, chosen) => {
        // Renaming needs exactly one chosen item. With none or several, null is passed, which ends
        // a renaming that is in progress.
        if (key === 'F2') onNaming((chosen.length === 1 && chosen[0]?.id) || null);
        else if (key !== 'Delete') return false;
        else onRemove(chosen);
        // F2 and Delete count as handled even if nothing was chosen. False is returned for other
        // keys.
        return true;
      }}
    >
      {(item, position) => {
        const isSelected = selection.has(item.id);
        return (
          <ItemCard
            key={item.id}
            item={item}
            position={position}
            count={total}
            isRemoved={removed.has(item.id)}
            isSelected={isSelected}
            isNaming={naming === item.id}
            menuIsOpen={menuOf === item.id}
            dragged={isSelected ? selection.items : [item]}
            onPress={pressHandler(selection, item, position)}
            onOpen={() => onPut([item])}
            onToggle={() => selection.toggle(item)}
            onMenu={(anchor) => {
              // The next key after the menu is for its item.
              if (anchor && !isSelected && selection.items.length > 0) selection.choose(item);
              // A null anchor is passed on as null, which closes the menu.
              onMenu(anchor && { item, anchor });
            }}
            onNamed={(name) => {
              onNaming(null);
              // An empty or unchanged name sends no request.
              if (name && name !== item.name) void renameItem(item.id, name);
            }}
          />
        );
      }}
    </ItemGrid>
  );
}
