import { useEffect } from 'react';
import { splitAssetIds } from '../../../../shared/board/assets/splitAssetIds.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { useReturnToWindow } from '../../../platform/useReturnToWindow.ts';
import { useBoardSession } from '../../../project/session/BoardSessionContext.ts';
import { openableProjectsOfCard } from './documentCards.ts';

export interface CardTitles {
  type: 'noteNode' | 'sheetNode' | 'slideDocumentNode' | 'officeFileNode';
  idField: 'pageId' | 'sheetId' | 'documentId' | 'officeFileId';
  /** The documents of a project as this window knows them; undefined until their list was read. */
  documentsOf: (boardId: ProjectId) => readonly { id: string; title: string }[] | undefined;
  /** Reads the list again. Returns false if that failed. */
  reload: (boardId: ProjectId) => Promise<boolean>;
  subscribe: (follow: () => void) => () => void;
}

/**
 * Guests of a shared board can't read its documents. They see the title that is stored with the card, so it has to follow when
 * the document is renamed. The argument must be a constant.
 */
export function useCardTitles(titles: CardTitles): void {
  const canvas = useCanvas();
  const session = useBoardSession();
  useRefreshedLists(titles);
  useEffect(() => {
    const { boardId } = canvas.board;
    /** By card. A title that the board doesn't accept must not be sent again and again. */
    const sent = new Map<string, string>();
    let isReading = false;
    let isOver = false;

    function findOutdated() {
      // Only shared boards have guests. A private one would look edited although its owner has only opened it.
      if (isOver || !session.people || !canvas.isEditable()) return [];
      const known = new Map(titles.documentsOf(boardId)?.map(({ id, title }) => [id, splitAssetIds(title)]));
      return canvas.content().nodes.flatMap(({ id, type, data }) => {
        const title = type === titles.type && known.get(textOf(data[titles.idField]));
        return title && title !== textOf(data.title) && title !== sent.get(id) ? [{ id, title }] : [];
      });
    }

    async function follow(): Promise<void> {
      if (isReading || findOutdated().length === 0) return;
      isReading = true;
      // Our list may be older than the card, which somebody else has updated.
      const isFresh = await titles.reload(boardId).catch(() => false);
      isReading = false;
      const outdated = isFresh ? findOutdated() : [];
      if (outdated.length === 0) return;
      for (const { id, title } of outdated) sent.set(id, title);
      const patches = outdated.map(({ id, title }) => ({ id, set: { data: { title, label: title } } }));
      canvas.edit([{ type: 'nodes.patch', patches }], 'with-addition');
    }

    const look = () => void follow();
    // The saving state also changes when a private board becomes a shared one.
    const releases = [titles.subscribe(look), session.saving.subscribe(look)];
    look();
    return () => {
      isOver = true;
      for (const release of releases) release();
    };
  }, [canvas, session, titles]);
}

/** Cards only load their lists when they appear. A colleague or another window may have edited a document since. */
function useRefreshedLists({ type, reload }: CardTitles): void {
  const canvas = useCanvas();
  useReturnToWindow(() => {
    const cards = canvas.content().nodes.filter((node) => node.type === type);
    const projects = new Set(cards.flatMap((card) => openableProjectsOfCard(card, canvas.board.boardId)));
    for (const id of projects) void reload(id).catch(() => {});
  });
}
