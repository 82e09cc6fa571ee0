/** The server's responses about file libraries. The local cloud creates them and the pages read them. */
import { z } from 'zod';
import { listOfValid } from '../records/validEntries.ts';

export const FILE_LIBRARY_ACTIONS = [
  ...['list', 'recent', 'removed', 'spaces', 'space', 'docs', 'home', 'page', 'category', 'item', 'items', 'copy'],
  ...['copyToProject', 'canvasStorage'],
];

/** Removed files can be restored for this many days. */
export const REMOVED_FILE_DAYS = 30;

export const libraryFile = z.object({
  id: z.string(),
  boardId: z.string(),
  boardName: z.string(),
  name: z.string(),
  categoryId: z.string().nullable(),
  sizeBytes: z.number(),
  hasPreview: z.boolean(),
  /** Must be sent with every change. The server rejects the change if the file has been changed since. */
  revision: z.number(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type LibraryFile = z.infer<typeof libraryFile>;

export const libraryCategory = z.object({
  id: z.string(),
  name: z.string(),
  revision: z.number(),
  /** True if the account may not rename or delete it, because other projects of its owner use it, too. */
  isFixed: z.boolean().optional(),
});
export type LibraryCategory = z.infer<typeof libraryCategory>;

export const libraryList = z.object({
  items: listOfValid(libraryFile),
  categories: listOfValid(libraryCategory),
  /** Whether the account may add and change files. */
  writable: z.boolean(),
  /** The offset of the next page, or null after the last one. */
  next: z.number().nullable(),
});
export type LibraryList = z.infer<typeof libraryList>;

/** A page document of a project, as listed among the files of a space. */
export const libraryNote = z.object({
  id: z.string(),
  boardId: z.string(),
  title: z.string(),
  icon: z.string().nullable(),
  categoryId: z.string().nullable(),
  updatedAt: z.string(),
});
export type LibraryNote = z.infer<typeof libraryNote>;
export const libraryNotes = libraryList.extend({ items: listOfValid(libraryNote) });

/** A group of projects: those of the user, of one organization, or shared by others. */
export const librarySpace = z.object({
  /** "personal", "shared", or the id of an organization. */
  space: z.string(),
  name: z.string().nullable(),
  writable: z.boolean(),
  boards: listOfValid(
    z.object({
      id: z.string(),
      name: z.string(),
      /** True for the hidden project that contains documents without a project. */
      home: z.boolean(),
    }),
  ),
  categories: listOfValid(libraryCategory),
});
export type LibrarySpace = z.infer<typeof librarySpace>;

/** After these errors, the displayed list is outdated and has to be loaded again. */
export const STALE_LIST_CODES: readonly (string | null)[] = [
  'file_library_item_changed',
  'file_library_item_not_found',
  'file_library_category_changed',
  'file_library_category_removed',
];
