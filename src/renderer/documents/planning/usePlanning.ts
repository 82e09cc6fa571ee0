import { useMemo } from 'react';
import { useStore } from 'zustand';
import type { BoardEnvelope } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import {
  type BoardPlanning,
  changeStoredPlanning,
  normalizeBoardPlanning,
  type PlanningUpdate,
} from '../../../shared/pages/planning/boardPlanning.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

export type ChangePlanning = (update: PlanningUpdate, undo?: BoardEnvelope['undo']) => boolean;

export interface PlanningEditor {
  boardId: ProjectId;
  planning: BoardPlanning;
  canEdit: boolean;
  /** Returns true if anything has changed. Every change is one undo step, except with "none". */
  onPlanningChange: ChangePlanning;
}

/**
 * Call it before you save and close a form. The user may have lost the right to edit while the form was open, and closing it
 * would then discard what was typed there.
 */
export function checkCanEdit(canEdit: boolean): boolean {
  if (!canEdit) addToast({ type: 'warning', message: textOf('canvas:planning.viewOnly'), replaceKey: 'planning' });
  return canEdit;
}

/** Reads and changes the schedule of the open board's project. */
export function usePlanning(board: OpenBoard): PlanningEditor {
  const stored = useStore(board.store, ({ content }) => content.planning);
  const canEdit = useStore(board.store, ({ editable }) => editable);
  return useMemo(
    () => ({
      boardId: board.boardId,
      planning: normalizeBoardPlanning(stored),
      canEdit,
      onPlanningChange(update, undo) {
        const { planning } = board.store.getState().content;
        const result = board.edit([{ type: 'planning.set', planning: changeStoredPlanning(planning, update) }], undo);
        return result.ok && result.changed;
      },
    }),
    [board, stored, canEdit],
  );
}
