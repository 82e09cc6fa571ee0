/** Saves edits that their board can't keep as a new project. */

import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { documentIdsOf, withDocument } from '../../board/clipboard/cardDocuments.ts';
import { keepFilesOfOthers } from '../../board/clipboard/clipboardDocuments.ts';
import { contentForNewProject } from '../../board/clipboard/copies.ts';
import { documentIdOf } from '../../board/clipboard/prepareNodes.ts';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { listLostDrafts } from '../../platform/drafts/draftSenders.ts';
import { openBoards, projectActions, projects } from '../../project/index.ts';
import type { LostEdits } from '../../project/live/lostEdits.ts';
import { hasLostFiles, keepOwnImages } from '../../project/pictures/keepOwnImages.ts';
import { createBoardId } from '../../project/records/boardRecord.ts';
import { fingerprintOf } from '../../project/saving/bodyFingerprints.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { addToast } from '../../ui/index.ts';

type Edits = Pick<LostEdits, 'boardId' | 'projectName' | 'content'>;

export interface RecoveryCopy {
  id: ProjectId;
  /** If false, keep the edits on this computer, because another attempt may still save the other images. */
  hasAllImages: boolean;
}

/** The ids of the new projects by content. Without them, each further attempt would create another project. */
const projectIds = new Map<string, ProjectId>();
const created = new Set<ProjectId>();

export async function createRecoveryCopy(edits: Edits): Promise<RecoveryCopy> {
  const hasAllImages = await keepImages(edits);
  const id = await createProjectOnce(edits);
  if (!hasAllImages) addToast({ type: 'warning', message: i18n.t('project:conflict.imagesMissing'), duration: 0 });
  return { id, hasAllImages };
}

async function createProjectOnce({ boardId, projectName: name, content }: Edits): Promise<ProjectId> {
  const key = JSON.stringify([boardId, fingerprintOf(boardId, content)]);
  const isListed = (id: ProjectId) => findBoard(projects.store.getState().projects, id) !== null;
  const earlier = projectIds.get(key);
  if (earlier && created.has(earlier) && isListed(earlier)) return earlier;

  // If the answer to an earlier attempt was lost, the same id prevents a second project.
  const id = earlier && !created.has(earlier) ? earlier : createBoardId();
  projectIds.set(key, id);
  await projectActions.createProject({
    id,
    name: name ? i18n.t('project:conflict.copyName', { name }) : i18n.t('common:boardList.newName'),
    folderId: findBoard(projects.store.getState().projects, boardId)?.project.id ?? null,
    content: contentForNewProject(content, { from: boardId, to: id }),
    recoveryCopy: true,
    copiedFrom: boardId,
    open: true,
  });
  created.add(id);
  const count = await bringDocuments({ boardId, content }, id).catch((error) => {
    console.warn('[boards] the documents of a new project were not checked:', messageOf(error));
    return 0;
  });
  if (count > 0)
    addToast({ type: 'warning', message: i18n.t('project:conflict.documentsMissing', { count }), duration: 0 });
  return id;
}

/** Returns false if images could not be copied that another attempt may still copy. */
async function keepImages({ boardId, content: { nodes } }: Omit<Edits, 'projectName'>): Promise<boolean> {
  const areOthersKept = await keepFilesOfOthers({ boardId, nodes }).then(
    () => true,
    (error) => {
      console.warn('[boards] images of others were not copied:', messageOf(error));
      if (codeOf(error) !== 'board_not_found') return false;
      // The account has lost access, so another attempt can't help.
      void reportLostFiles(nodes);
      return true;
    },
  );
  const areOwnKept = !namesTeamBoard(boardId) || (await keepOwnImages(nodes));
  return areOthersKept && areOwnKept;
}

async function reportLostFiles(nodes: Edits['content']['nodes']): Promise<void> {
  if (await hasLostFiles(nodes)) {
    addToast({ type: 'warning', message: i18n.t('project:conflict.filesLost'), duration: 0 });
  }
}

/**
 * The server copies the documents of cards only if the account can still read them. Replaces the others with what this
 * computer has of them. Returns the number of documents that are missing in the new project.
 */
async function bringDocuments({ boardId, content }: Omit<Edits, 'projectName'>, id: ProjectId): Promise<number> {
  const originals = new Set(documentIdsOf(content.nodes));
  if (originals.size === 0) return 0;
  const opened = await openBoards.open(id);
  if (!opened.ok) return 0;
  const { board } = opened.session;
  const cards = board.store.getState().content.nodes.filter((node) => originals.has(documentIdOf(node) ?? ''));
  const missing = documentIdsOf(cards);
  // The documents of a project that still exists must stay there.
  const copies = projects.isDeleted(boardId) ? await copyFromComputer(missing, { from: boardId, to: id }) : new Map();
  const patches = cards.flatMap((card) => {
    const copy = copies.get(documentIdOf(card) ?? '');
    return copy ? [{ id: card.id, set: { data: withDocument(card, copy, id).data } }] : [];
  });
  if (patches.length > 0) board.edit([{ type: 'nodes.patch', patches }], 'none');
  return missing.length - copies.size;
}

/** Returns the ids of the copies by the ids of their originals. */
async function copyFromComputer(
  documentIds: readonly string[],
  { from, to }: Record<'from' | 'to', ProjectId>,
): Promise<ReadonlyMap<string, string>> {
  const userId = currentExpectedUserId() ?? '';
  const copies = new Map<string, string>();
  const drafts = documentIds.length > 0 ? await listLostDrafts(userId) : [];
  for (const documentId of documentIds) {
    try {
      const draft = drafts.find((lost) => lost.documentId === documentId);
      const copyId = draft ? (await draft.copyTo(to)).id : await moveSlides(documentId, { userId, from, to });
      if (copyId) copies.set(documentId, copyId);
      await draft?.remove();
    } catch (error) {
      console.warn('[boards] a document could not be copied to a new project:', messageOf(error));
    }
  }
  return copies;
}

async function moveSlides(
  id: string,
  { userId, from, to }: { userId: string; from: ProjectId; to: ProjectId },
): Promise<string | null> {
  if (!id.startsWith('drawing_')) return null;
  const answer = await invokeMain('drawing-document:remove-unsent', {
    id,
    documentSpace: namesTeamBoard(from) ? { kind: 'team', boardId: from } : { kind: 'personal' },
    targetBoardId: to,
    expectedAccountUserId: userId,
  });
  return answer.ok ? answer.copyId : null;
}
