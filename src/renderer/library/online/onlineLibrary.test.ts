// @vitest-environment jsdom
import { beforeAll, describe, expect, it } from 'vitest';
import { groupFolders, withoutFurniture } from '../../../shared/library/online/folderGroups.ts';
import { i18n, startTexts, textOf } from '../../locales/index.ts';
import { designReferenceLines, filterDesignReferences } from './designReferences.ts';
import { materialDisplayName, sizeAndFinishLabels } from './materialLabels.ts';
import { findLegacyFavorites, markLegacyFavoritesHandled, noteUsedItems, readRecentItems } from './usedItems.ts';

// The tests compare real English texts, so the language is fixed and the namespace loaded before
// any of them run.
beforeAll(async () => {
  await startTexts({ value: () => 'en', subscribe: () => {} });
  await i18n.loadNamespaces('library');
});

const TIME = '2026-01-05T00:00:00.000Z';
/**
 * Folders are at the top level unless a parent is given.
 */
const folder = (id: string, name: string, parentId: string | null = null) => {
  return { id, name, parentId, sortOrder: 0, createdAt: TIME, updatedAt: TIME };
};

/**
 * Stands in for browser storage: values are held as JSON text, and an absent key gives null.
 */
function memory(held: Record<string, unknown> = {}) {
  const texts = new Map(Object.entries(held).map(([key, value]) => [key, JSON.stringify(value)]));
  return {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
  };
}

it('names a material by its appearance, in the language of the window', () => {
  const nameOf = (sourceTags: string[], more = {}) =>
    materialDisplayName({ name: 'Tile 01', sourceTags, ...more }, 'tile');
  // The tag spelled 'grey' and the label 'gray' show that the name comes from the translation, not
  // from the tag.
  expect(nameOf(['light', 'grey'])).toBe('Light gray tile');
  // Neither upper case nor the order of the tags matters: the pattern still comes last.
  expect(nameOf(['GRID', 'dark'])).toBe('Dark tile · Grid');
  expect(nameOf(['unknown'])).toBe('Tile 01');
  expect(nameOf(['dark'], { sourceProvider: 'color-swatch' })).toBe('Tile 01');
});

it('shows a size only if it is known what was measured', () => {
  const sizeOf = (sizeBasis: string | null, sizeWidthMm = 600) =>
    sizeAndFinishLabels({ name: '', sizeWidthMm, sizeHeightMm: 600, sizeBasis, finish: 'satin' });
  expect(sizeOf('single_tile')).toEqual({ size: '600 × 600 mm', finish: 'Satin' });
  // A missing basis and a width of zero each remove the size.
  expect([sizeOf(null).size, sizeOf('single_tile', 0).size]).toEqual([null, null]);
});

describe('catalog folders', () => {
  // 'w' and 'c' only contain other folders. The name of 'x' is also a property that plain objects
  // inherit, so a careless lookup by name would find something for it.
  const folders = [
    folder('w', '목재'),
    folder('f', '원목마루', 'w'),
    folder('n', 'New veneers', 'w'),
    folder('c', 'Furniture'),
    folder('s', '소파·의자', 'c'),
    folder('x', 'constructor'),
  ];

  it('are grouped, with unknown ones below their parents and without empty containers', () => {
    const groups = groupFolders(folders, { f: 3, n: 1, s: 2 });
    // 'n' has no known name and joins 'wood' through its parent, which makes 3 + 1 = 4 items. The
    // containers 'w' and 'c' are absent from the ids, while 'x' stays with a count of 0.
    expect(groups.map(({ id, folderIds, count }) => [id, folderIds, count])).toEqual([
      ['wood', ['f', 'n'], 4],
      ['furniture', ['s'], 2],
      ['other', ['x'], 0],
    ]);
  });

  it('exclude furniture in a search for materials', () => {
    // The second item is excluded by its folder and the third by its tag, although its folder
    // holds flooring.
    const items = [{ folderId: 'f' }, { folderId: 's' }, { folderId: 'f', tags: ['furniture'] }];
    const view = withoutFurniture({ groups: groupFolders(folders, { s: 2 }), items, totalItemCount: 1 });
    // The total would be 1 - 2, but it stops at 0 instead of becoming negative.
    expect([view.items, view.totalItemCount]).toEqual([[{ folderId: 'f' }], 0]);
  });
});

describe('design references', () => {
  const living = { name: 'A', tags: ['living', 'wide', 'wall-brick'] };
  const kitchen = { name: 'B', tags: ['kitchen', 'wide'] };

  it('are found by Korean words in an English window', () => {
    const find = (search: string, filters = {}) =>
      filterDesignReferences([living, kitchen], filters, search, (tag) => (tag === 'living' ? '거실' : tag));
    expect(find('거실')).toEqual([living]);
    // An empty search matches everything, so the facets decide. Both photos are wide, but only one
    // is a kitchen.
    expect(find('', { space: ['kitchen'], camera: ['wide'] })).toEqual([kitchen]);
  });

  it('of a living room always mention the window on the right', () => {
    expect(designReferenceLines(living, textOf)).toEqual([
      { surface: 'Wall', text: 'Brick' },
      { surface: 'Right wall', text: 'Balcony window' },
    ]);
    // The kitchen has no wall or floor tag, and the balcony window is added for living rooms only.
    expect(designReferenceLines(kitchen, textOf)).toEqual([]);
  });
});

it('lists the last used items without duplicates', () => {
  const held = memory();
  noteUsedItems('u', ['a', 'b'], held);
  // Using 'a' again must not add a second entry.
  noteUsedItems('u', ['a'], held);
  expect(readRecentItems('u', held).map(({ itemId }) => itemId)).toEqual(['a', 'b']);
  // A stored value that is not a list counts as no recent items instead of causing an error.
  expect(readRecentItems('u', memory({ 'sorn.onlineLibrary.recent.u': { broken: true } }))).toEqual([]);
});

it('finds favorites of older versions until they were handled', () => {
  const id = '00000000-0000-4000-8000-00000000000A';
  const held = memory({ 'sorn.onlineLibrary.favorites': [id, id, 'sofa'] });
  // The repeated id counts once, so the count of 2 is one valid id and the invalid 'sofa'. Valid
  // ids are returned in lower case.
  expect(findLegacyFavorites('u', held)).toEqual({ count: 2, ids: [id.toLowerCase()], invalid: 1 });
  markLegacyFavoritesHandled('u', held);
  // The stored favorites are still there, so it is the mark for this user that makes the result
  // null.
  expect(findLegacyFavorites('u', held)).toBeNull();
});
