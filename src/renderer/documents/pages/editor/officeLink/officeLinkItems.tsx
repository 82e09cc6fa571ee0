/** Adds the Hangul documents of the page's board to the "/" menu. */

import { insertOrUpdateBlockForSlashMenu } from '@blocknote/core';
import type { DefaultReactSuggestionItem } from '@blocknote/react';
import { FileText } from 'lucide-react';
import type { BoardNode } from '../../../../../shared/board/model.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import {
  isPageOfficeLinkFileId,
  PAGE_OFFICE_LINK_KINDS,
  type PageOfficeLinkProps,
} from '../../../../../shared/pages/pageOfficeLinkContract.ts';
import { textOf } from '../../../../../shared/records/looseValues.ts';
import { hasDesktopBridge } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { readAllNodes } from '../../../../project/session/readServerBoard.ts';
import type { PageEditorCore } from '../pageSchema.tsx';

export function buildOfficeLinkSlashItems(
  editor: PageEditorCore,
  candidates: readonly PageOfficeLinkProps[],
): DefaultReactSuggestionItem[] {
  return candidates.map((props) => ({
    title: props.name || i18n.t('pages:officeLink.untitled'),
    subtext: i18n.t('pages:officeLink.insertSubtext'),
    group: i18n.t('pages:officeLink.group'),
    aliases: ['hwp', 'hwpx', 'hangul', '한글', '한글 문서'],
    icon: <FileText size={18} strokeWidth={1.6} />,
    onItemClick: () => void insertOrUpdateBlockForSlashMenu(editor, { type: 'officeFileLink', props }),
  }));
}

/** Returns each document once, even if it has several cards. */
export function collectOfficeLinkCandidates(nodes: readonly BoardNode[]): PageOfficeLinkProps[] {
  const candidates = new Map<string, PageOfficeLinkProps>();
  for (const { type, data } of nodes) {
    const { officeFileId: fileId } = data;
    const kind = PAGE_OFFICE_LINK_KINDS.find((known) => known === data.kind);
    if (type !== 'officeFileNode' || !kind || !isPageOfficeLinkFileId(fileId) || candidates.has(fileId)) continue;
    candidates.set(fileId, { fileId, name: textOf(data.title), kind });
  }
  const compare = new Intl.Collator('ko', { numeric: true }).compare;
  return [...candidates.values()].sort((a, b) => compare(a.name, b.name));
}

/** Returns null if the boards can't be read now. */
export async function loadBoardNodesForPage(
  boardId: ProjectId,
  { team }: { team: boolean },
): Promise<readonly BoardNode[] | null> {
  return boardId && hasDesktopBridge() ? readAllNodes(boardId, team, { isPartial: true }) : [];
}
