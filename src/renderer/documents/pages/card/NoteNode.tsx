import { type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../../../../shared/limits.ts';
import { useCanvas, useCanvasState, usePointerInput } from '../../../board/canvas/CanvasContext.ts';
import { type Brush, drawText } from '../../../board/canvas/far/brush.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { beginMove } from '../../../board/gestures/moveGesture.ts';
import type { NodeView, NodeViewProps } from '../../../board/nodes/nodeView.ts';
import { isCardOfHiddenProject, projectsOfCard } from '../../items/cards/documentCards.ts';
import { useCardExcerpt } from '../../items/cards/useCardExcerpt.ts';
import { titleOf } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import { type NoteData, noteOf, noteStep, openNote, pageIdOf, pageOfCard, storeNote } from './noteCards.ts';
import styles from './PageCard.module.css';
import { PageCard, PageLines } from './PageCard.tsx';
import { readExcerpt } from './pageExcerpt.ts';

function NoteNode({ node }: NodeViewProps) {
  const { t } = useTranslation('pages');
  const canvas = useCanvas();
  const pointerInput = usePointerInput();
  const { boardId } = canvas.board;
  const page = useStore(pages.store, ({ pagesByBoard }) => pageOfCard(node, boardId, pagesByBoard));
  const projects = projectsOfCard(node, boardId).join();
  useEffect(() => projects.split(',').forEach(pages.lists.freshen), [projects]);
  const isNaming = useCanvasState(({ editing }) => editing === node.id);
  const isGone = useIsDeleted(page === undefined ? pageIdOf(node) : null, projects);
  const isHidden = isGone && isCardOfHiddenProject(node, boardId);
  const version = page ? `${page.id} ${page.revision}` : null;
  const lines = useCardExcerpt(version, async () => (page ? readExcerpt(page) : null));
  // Clicking the new card must not move the focus out of the title field. Otherwise, its name could no longer be typed.
  const naming = {
    'data-own-pointer': true,
    onPointerDown({ target, button, clientX: x, clientY: y, nativeEvent }: PointerEvent) {
      if (button !== 0 || target instanceof HTMLInputElement) return;
      pointerInput.startGesture(beginMove(canvas, canvas.viewport.toBoard({ x, y }), node.id), nativeEvent);
    },
    onMouseDown: (event: MouseEvent) => event.target instanceof HTMLInputElement || event.preventDefault(),
    onDoubleClick: () => void openNote(canvas, node),
  };
  return (
    <PageCard
      icon={page?.icon}
      title={isNaming ? <TitleField node={node} /> : titleOf(page ?? { title: noteOf(node).title })}
      data-gone={(isGone && !isHidden) || undefined}
      // A card that was named offline has no page yet, so there is nothing to load.
      aria-busy={pageIdOf(node) !== null && !isGone && !lines}
      {...(isNaming && naming)}
    >
      {isGone ? (
        <p className={styles.empty}>{t(isHidden ? 'card.hidden' : 'card.gone')}</p>
      ) : (
        <PageLines lines={lines} />
      )}
    </PageCard>
  );
}

/**
 * The title field of a new card. Finishing it creates the page. Escape deletes a card without a title, but keeps a typed
 * title, because it also keeps the text of all other items.
 */
function TitleField({ node: card }: { node: BoardNode }) {
  const { id } = card;
  const isCanceled = useRef(false);
  const { t } = useTranslation('pages');
  const canvas = useCanvas();
  useEffect(
    () => () => {
      const { editing, scene } = canvas.state.getState();
      const node = scene.byId.get(id)?.node;
      if (editing === id || !node || !canvas.isEditable()) return;
      // Another user may have opened the card, which has created its page.
      if (!isCanceled.current || pageIdOf(node)) void storeNote(canvas, id, { isNaming: true });
      else canvas.edit([{ type: 'nodes.remove', ids: [id] }], { merge: noteStep(id) });
    },
    [canvas, id],
  );
  const rename = (words: string) => {
    const title = words.trim();
    const patch = { id, set: { data: { title, label: title } satisfies Partial<NoteData> } };
    canvas.edit([{ type: 'nodes.patch', patches: [patch] }], { merge: noteStep(id) });
  };
  return (
    <input
      className={styles.title}
      defaultValue={noteOf(card).title}
      placeholder={t('untitled')}
      aria-label={t('titleField')}
      maxLength={MAX_DOCUMENT_TITLE_LENGTH}
      data-own-escape
      data-own-pointer
      // biome-ignore lint/a11y/noAutofocus: the user has just placed the card
      autoFocus
      onChange={(event) => rename(event.currentTarget.value)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        const isUntitled = !event.currentTarget.value.trim();
        isCanceled.current = event.key === 'Escape' && isUntitled;
        // As for new sheets and slides, Enter opens the page. On the board, the letters typed next would be shortcuts.
        if (event.key === 'Enter' && isUntitled) void openNote(canvas, card);
        else if (event.key === 'Escape' || event.key === 'Enter') canvas.editText(null);
      }}
    />
  );
}

/** Returns whether the page of a card was deleted. Pass null if the page is in the lists. */
function useIsDeleted(missingId: string | null, projects: string): boolean {
  const [deletedId, setDeletedId] = useState<string | null>(null);
  useEffect(() => {
    if (!missingId) return;
    let isShown = true;
    void pages.lists.isDeleted(missingId, projects.split(',')).then((isDeleted) => {
      if (isShown && isDeleted) setDeletedId(missingId);
    });
    return () => {
      isShown = false;
    };
  }, [missingId, projects]);
  return missingId !== null && missingId === deletedId;
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors } = brush;
  const { x, y, width, height, node } = item;
  surface.fillStyle = colors.raised;
  surface.fillRect(x, y, width, height);
  const page = pageOfCard(node, noteOf(node).boardId, pages.store.getState().pagesByBoard);
  const text = titleOf(page ?? { title: noteOf(node).title });
  const words = { x: x + 16, y: y + 16, width: Math.max(1, width - 32), height: 44 };
  drawText(brush, { text, fontSize: 15, color: colors.ink }, words);
}

export const noteView: NodeView = {
  View: NoteNode,
  paint,
  documentTitle: ({ board }, node) => pageOfCard(node, board.boardId, pages.store.getState().pagesByBoard)?.title,
  open: (canvas, { node }) => void openNote(canvas, node),
};
