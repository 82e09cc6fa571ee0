/** What the server tells of file libraries, as the local cloud answers it and the pages read it. */
import { z } from 'zod';

export const FILE_LIBRARY_ACTIONS = [
  ...['list', 'recent', 'removed', 'spaces', 'space', 'docs', 'home', 'page', 'category', 'item', 'items', 'copy'],
  ...['copyToProject', 'canvasStorage'],
];

/** A removed file can be restored for this time. */
export const REMOVED_FILE_DAYS = 30;

export const libraryFile = z.object({
  id: z.string(),
  boardId: z.string(),
  boardName: z.string(),
  name: z.string(),
  categoryId: z.string().nullable(),
  sizeBytes: z.number(),
  hasPreview: z.boolean(),
  /** Sent back with every change, so that nobody overwrites what they have not seen. */
  revision: z.number(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type LibraryFile = z.infer<typeof libraryFile>;

export const libraryCategory = z.object({ id: z.string(), name: z.string(), revision: z.number() });
export type LibraryCategory = z.infer<typeof libraryCategory>;

export const libraryList = z.object({
  items: z.array(libraryFile),
  categories: z.array(libraryCategory),
  /** Whether the account may add and change files here. */
  writable: z.boolean(),
  /** Where the next page begins; null after the last one. */
  next: z.number().nullable(),
});
export type LibraryList = z.infer<typeof libraryList>;

/** A page of a project, as the documents of a space list it. */
export const libraryNote = z.object({
  id: z.string(),
  boardId: z.string(),
  title: z.string(),
  icon: z.string().nullable(),
  categoryId: z.string().nullable(),
  updatedAt: z.string(),
});
export type LibraryNote = z.infer<typeof libraryNote>;
export const libraryNotes = libraryList.extend({ items: z.array(libraryNote) });

/** The projects of one person, those of one organization, or those that others share. */
export const librarySpace = z.object({
  /** "personal", "shared", or the id of an organization. */
  space: z.string(),
  name: z.string().nullable(),
  writable: z.boolean(),
  boards: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      /** The hidden project for documents that belong to no other one. */
      home: z.boolean(),
    }),
  ),
  categories: z.array(libraryCategory),
});
export type LibrarySpace = z.infer<typeof librarySpace>;

/** After these the shown list is out of date and has to be read again. */
export const STALE_LIST_CODES: readonly (string | null)[] = [
  'file_library_item_changed',
  'file_library_item_not_found',
  'file_library_category_changed',
  'file_library_category_removed',
];
