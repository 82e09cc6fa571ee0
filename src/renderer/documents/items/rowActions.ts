/** What the row of a document, a sheet or a slide document offers, and in which order its menu shows it. */

export interface HintedAction {
  run: () => void;
  /** What tells two entries of one action apart, for example a file format. */
  hint?: string;
  disabled?: boolean;
}

export type RowAction = (() => void) | HintedAction;

export const ROW_ACTIONS = ['open', 'rename', 'duplicate', 'copyTo', 'place', 'download', 'remove'] as const;
export type RowActionId = (typeof ROW_ACTIONS)[number];
/** An action that is absent is not offered. */
export type DocumentRowActions = Partial<Record<RowActionId, RowAction | readonly RowAction[]>>;

export interface RowRights {
  kind: 'document' | 'slides';
  /** The row's own edit check, with the user's right on the project. */
  canWrite: boolean;
  canEditProject: boolean;
  canDuplicate: boolean;
  hasCopyTargets: boolean;
  /** Whether the screen places cards of this kind on a board. */
  canPlace: boolean;
  /** Null where writing is enough to remove; else the screen's own right, which covers documents only. */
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
