/**
 * Ids of the things that users see. At run time they are strings, and every string can be used as an id. An id of one
 * kind can't be passed where another kind is expected.
 *
 * The channels, the server and stored records have older field names: `boardId` is the id of a project, `canvasId` the
 * id of a board, and `projectId` the id of a folder, a tour or a team's workspace.
 */
type Id<Kind extends string> = string & { readonly idOf?: Kind };

export type FolderId = Id<'folder'>;
export type ProjectId = Id<'project'>;
export type BoardId = Id<'board'>;
export type TourId = Id<'tour'>;
/** The place on the server that contains the folders of an account or a team. */
export type WorkspaceId = Id<'workspace'>;
