/**
 * Unsent edits of shared boards that the account can't open any more, because it was removed or the board was deleted. They
 * stay on this computer until the user has saved or discarded them.
 */

import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { hasBoardContent, toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { captureAccountScope } from '../../bridge/index.ts';
import { isHomeProject } from '../access/homeProject.ts';
import { projects } from '../index.ts';
import { editedItemIds } from '../saving/bodyFingerprints.ts';
import type { BoardSession } from '../session/boardSession.ts';
import { isDeletedCanvas } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { createUnsentEdits, type LivePlace, listEditedBoards } from './unsentEdits.ts';

export interface LostEdits extends LivePlace {
  projectName: string;
  content: BoardContent;
}

export async function listLostEdits(): Promise<LostEdits[]> {
  const { userId } = captureAccountScope();
  // Until all lists have arrived, boards of teams and of other people look like lost ones.
  if (!userId || !projects.store.getState().isComplete) return [];
  const lost = await Promise.all((await listEditedBoards(userId)).filter(isLost).map(readEdits));
  return lost.filter((edits) => edits !== null);
}

/** The same for a board that is still open. */
export function lostEditsOf({ boardId, canvasId, projectName, unsyncedEdits }: BoardSession): LostEdits | null {
  const edits = unsyncedEdits();
  const content = edits && editedContent(edits);
  return (
    content && { userId: captureAccountScope().userId ?? '', boardId, canvasId, projectName: projectName(), content }
  );
}

function isLost(place: LivePlace): boolean {
  // Project lists don't contain the hidden home project.
  if (isHomeProject(place.boardId)) return false;
  return isDeletedCanvas(place) || !findBoard(projects.store.getState().projects, place.boardId);
}

async function readEdits(place: LivePlace): Promise<LostEdits | null> {
  const unsent = createUnsentEdits(place);
  try {
    const [document, pending] = await Promise.all([unsent.readDocument(), unsent.pending()]);
    // Edits that the server has received are not lost, even if the copy lacks them.
    if (!document || pending.every(({ isAcknowledged }) => isAcknowledged)) return null;
    const { readLeftoverEdits } = await import('./leftoverEdits.ts');
    const content = editedContent(readLeftoverEdits(place.boardId, document, pending));
    return content && { ...place, projectName: document.projectName ?? '', content };
  } catch (error) {
    console.warn('[boards] the edits of a lost board could not be read:', messageOf(error));
    return null;
  }
}

/**
 * Returns the items that were added or changed, with their frames and the ends of their connectors, but not what others
 * have made. Returns null if items were only deleted.
 */
export function editedContent({ base, mine }: RowEdits): BoardContent | null {
  const ids = editedItemIds({ base, mine });
  const isEdited = ({ id }: { id: string }) => ids.has(id);
  const content = toBoardContent({
    nodes: mine.nodes.filter(isEdited),
    edges: mine.edges.filter(isEdited),
    flowStrokes: mine.flowStrokes.filter(isEdited),
    planning: isSameValue(base?.planning, mine.planning) ? {} : mine.planning,
  });
  return hasBoardContent(content) ? content : null;
}
