/**
 * Copies the slides that were drawn on images which are pasted in another project. They have no card there, so they would
 * be lost when the first project is deleted.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { MovedNode } from '../../../board/features.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';
import { describeSlideError } from '../errorTexts.ts';
import { isDrawable, listProjectSlides, nodeIdIn } from './drawOnPicture.ts';

export async function copyMarkups(
  nodes: readonly MovedNode[],
  projects: { from: ProjectId; to: ProjectId },
): Promise<void> {
  const images = nodes.filter(({ before }) => isDrawable(before));
  const [first] = images;
  if (!first) return;
  const newNodeIds = Object.fromEntries(images.map(({ before, after }) => [before.id, after.id]));
  try {
    const { documents, isComplete } = await listProjectSlides(projects.from);
    if (!isComplete) throw codedError('markup_server_unavailable');
    const isCopied = (nodeId: string | null) => Object.hasOwn(newNodeIds, nodeIdIn(nodeId));
    const documentIds = documents.filter(({ sourceNodeId }) => isCopied(sourceNodeId)).map(({ id }) => id);
    if (documentIds.length === 0) return;
    const answer = await invokeMain('item-copy:copy-documents', {
      expectedUserId: currentExpectedUserId() ?? '',
      documentIds,
      sourceBoardId: projects.from,
      targetBoardId: projects.to,
      newNodeIds,
      // The same for each attempt, so that the server makes only one copy.
      key: first.after.id,
    });
    if (!answer.success) throw codedError(answer.error);
  } catch (error) {
    console.warn('[slides] the slides of pasted images were not copied:', error);
    addToast({
      type: 'warning',
      title: i18n.t('slideCards:markupsNotCopied'),
      message: describeSlideError(error),
      duration: 0,
      actions: [{ label: i18n.t('common:actions.retry'), onClick: () => void copyMarkups(nodes, projects) }],
    });
  }
}
