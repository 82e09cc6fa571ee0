/** Unsent changes of boards, pages and sheets that the account can't open any more. */
import { currentExpectedUserId } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { type LostDraft, listLostDrafts } from '../platform/drafts/draftSenders.ts';
import { openPage } from '../platform/pages/navigation.ts';
import { projectActions } from '../project/index.ts';
import { listLostEdits } from '../project/live/lostEdits.ts';
import { removeUnsentEdits } from '../project/live/unsentEdits.ts';
import { createBoardId } from '../project/records/boardRecord.ts';
import { confirm } from '../ui/index.ts';
import { attempt, saveLostEdits } from './project/boardCommands.ts';

export interface LostWork {
  id: string;
  /** Empty if it is not known any more. */
  name: string;
  save(): Promise<void>;
  discard(): Promise<void>;
}

export async function listLostWork(): Promise<LostWork[]> {
  const userId = currentExpectedUserId();
  if (!userId) return [];
  const [boards, documents] = await Promise.all([listLostEdits(), listLostDrafts(userId)]);
  return [
    ...boards.map((edits) => ({
      id: edits.canvasId,
      name: edits.projectName,
      save: () => saveLostEdits(edits),
      discard: () => discard(() => removeUnsentEdits(userId, edits.boardId, edits.canvasId)),
    })),
    ...documents.map((draft) => ({
      id: draft.documentId,
      name: draft.title,
      save: () => saveLostDraft(draft),
      discard: () => discard(draft.remove),
    })),
  ];
}

async function saveLostDraft(draft: LostDraft): Promise<void> {
  const id = createBoardId();
  await attempt(async () => {
    await projectActions.createProject({ id, name: draft.title || i18n.t('common:boardList.newName') });
    await draft.copyTo(id);
    await draft.remove();
    openPage('project', { id });
  });
}

async function discard(remove: () => Promise<void>): Promise<void> {
  const isAgreed = await confirm({
    title: i18n.t('common:boardList.lostEdits.discardQuestion'),
    message: i18n.t('common:boardList.lostEdits.discardDetail'),
    confirmLabel: i18n.t('common:boardList.lostEdits.discard'),
    danger: true,
  });
  if (isAgreed) await attempt(remove);
}
