/** The actions of a document, sheet or slide document in a list, in the order of its menu. */

export interface HintedAction {
  run: () => void;
  /** Distinguishes two entries of the same action, for example by file format. */
  hint?: string;
  disabled?: boolean;
}

export type RowAction = (() => void) | HintedAction;

export const ROW_ACTIONS = ['open', 'rename', 'duplicate', 'copyTo', 'place', 'download', 'remove'] as const;
export type RowActionId = (typeof ROW_ACTIONS)[number];
/** Actions that are missing are not shown in the menu. */
export type DocumentRowActions = Partial<Record<RowActionId, RowAction | readonly RowAction[]>>;

export interface RowRights {
  kind: 'document' | 'slides';
  /** Whether the user may edit this document, including the rights on its project. */
  canWrite: boolean;
  canEditProject: boolean;
  canDuplicate: boolean;
  hasCopyTargets: boolean;
  /** Whether the screen can place cards of this kind on a board. */
  canPlace: boolean;
  /** Null if everybody who can write may delete. Otherwise whether the user may delete documents; slides never. */
  removalRight: boolean | null;
}

export function offeredRowActions({ kind, canWrite, ...rights }: RowRights): RowActionId[] {
  const canRemove = rights.removalRight === null ? canWrite : kind === 'document' && rights.removalRight;
  const offered: Record<RowActionId, boolean> = {
    open: true,
    rename: canWrite,
    duplicate: canWrite && rights.canDuplicate,
    copyTo: canWrite && rights.hasCopyTargets,
    place: rights.canEditProject && rights.canPlace,
    download: kind === 'slides',
    remove: canRemove,
  };
  return ROW_ACTIONS.filter((action) => offered[action]);
}

export interface SectionAction {
  id: string;
  run: () => void;
  hint: string;
  disabled: boolean;
}

export function sectionActionList(actions: DocumentRowActions): SectionAction[] {
  return ROW_ACTIONS.flatMap((id) => {
    const action = actions[id];
    if (!Array.isArray(action)) return entryOf(id, action as RowAction | undefined);
    return (action as readonly RowAction[]).flatMap((one) =>
      entryOf(`${id}:${typeof one === 'function' ? '' : (one.hint ?? '')}`, one),
    );
  });
}

function entryOf(id: string, action: RowAction | undefined): SectionAction[] {
  if (typeof action === 'function') return [{ id, run: action, hint: '', disabled: false }];
  if (typeof action?.run !== 'function') return [];
  return [{ id, run: action.run, hint: String(action.hint ?? ''), disabled: action.disabled === true }];
}
