import { useEffect, useLayoutEffect, useRef } from 'react';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { heightForWords } from './fitToWords.ts';
import styles from './RichText.module.css';
import { handleRichTextKey, insertHtmlAtCaret } from './richTextEditing.ts';
import { pastedRichText, sanitizeBoardHtml } from './sanitizeBoardHtml.ts';
import { showWords } from './showWords.ts';
import { type TextData, textHtmlOf } from './textData.ts';
import { cssOf } from './textStyle.ts';
import { createTextSync, type TextSync } from './textSync.ts';

interface RichTextProps {
  node: BoardNode;
  /** Said to who writes in the empty node; left empty, it is simply paper. */
  placeholder?: string;
}

/** The words of a node, and their editor while it is open. */
export function RichText({ node, placeholder }: RichTextProps) {
  const isWriting = useCanvasState(({ editing }) => editing === node.id);
  const html = textHtmlOf(node);
  return isWriting ? (
    <TextEditor node={node} html={html} placeholder={placeholder} />
  ) : (
    <Words html={html} node={node} />
  );
}

interface WordsProps {
  node: BoardNode;
  html: string;
}

function Words({ html, node }: WordsProps) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (element.current) element.current.innerHTML = html;
  }, [html]);
  return <div ref={element} className={styles.words} style={cssOf(node)} data-node-content />;
}

function TextEditor({ node, html, placeholder }: WordsProps & { placeholder: string | undefined }) {
  const canvas = useCanvas();
  // A new text is one step of undo together with its first words; later each time of writing is one.
  const step = useRef('');
  step.current ||= html ? crypto.randomUUID() : `text:${node.id}`;
  const element = useRef<HTMLDivElement>(null);
  const first = useRef(html);
  const sync = useRef<TextSync>(null);
  const isComposing = useRef(false);
  const current = useRef(node);
  current.current = node;

  useEffect(() => {
    const editor = element.current;
    if (!editor) return;
    editor.innerHTML = first.current;
    editor.focus({ preventScroll: true });
    getSelection()?.selectAllChildren(editor);
    if (!first.current) getSelection()?.collapseToEnd();
    const save = (textHtml: string) => {
      const set: PlainRecord = { data: { textHtml } satisfies Partial<TextData> };
      const height = heightForWords(current.current);
      if (height) set.style = { width: sizeOf(current.current).width, height };
      canvas.edit([{ type: 'nodes.patch', patches: [{ id: current.current.id, set }] }], { merge: step.current });
    };
    const show = (words: string) => {
      showWords(editor, words);
      // Undo must not take back what others wrote.
      step.current = crypto.randomUUID();
    };
    sync.current = createTextSync({ read: () => writtenIn(editor), show, save }, first.current);
  }, [canvas]);

  useEffect(() => sync.current?.(html, isComposing.current), [html]);

  useEffect(
    () => () => {
      const { editing, scene } = canvas.state.getState();
      const left = scene.byId.get(node.id)?.node;
      // Nobody would ever find a text without words again.
      if (editing === node.id || left?.type !== 'textNode' || textHtmlOf(left) || !canvas.isEditable()) return;
      canvas.edit([{ type: 'nodes.remove', ids: [node.id] }], { merge: step.current });
    },
    [canvas, node.id],
  );

  const compare = () => {
    const stored = canvas.state.getState().scene.byId.get(node.id)?.node;
    sync.current?.(stored ? textHtmlOf(stored) : '', isComposing.current);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area cannot hold bold words and lists
    <div
      ref={element}
      className={`${styles.words} ${styles.editor} nodrag nopan`}
      style={cssOf(node)}
      role="textbox"
      tabIndex={0}
      aria-multiline
      aria-label={placeholder}
      contentEditable
      suppressContentEditableWarning
      data-node-content
      data-own-escape
      data-own-pointer
      data-placeholder={placeholder}
      onInput={() => {
        compare();
        keepCaretInSight(canvas);
      }}
      onCompositionStart={() => {
        isComposing.current = true;
      }}
      onCompositionEnd={() => {
        isComposing.current = false;
        compare();
      }}
      onKeyDown={({ nativeEvent }) => {
        nativeEvent.stopPropagation();
        if (nativeEvent.key === 'Escape' && !nativeEvent.isComposing) canvas.write(null);
        else if (element.current) handleRichTextKey(element.current, nativeEvent);
      }}
      onPaste={(event) => {
        event.preventDefault();
        event.stopPropagation();
        const pasted = event.clipboardData.getData('text/html');
        const plain = event.clipboardData.getData('text/plain');
        if (pasted) insertHtmlAtCaret(element.current, pastedRichText(pasted));
        else document.execCommand('insertText', false, plain);
      }}
    />
  );
}

function writtenIn(editor: HTMLElement): string {
  // Empty lines and lists are no words. Where spaces are kept, the browser breaks lines by a character.
  return sanitizeBoardHtml(editor.textContent?.trim() && editor.innerHTML.replaceAll('\n', '<br>'));
}

const CARET_MARGIN = 12;

/** Nobody should write on below the window's edge without seeing it. */
function keepCaretInSight({ viewport }: BoardCanvasCore): void {
  const selection = getSelection();
  const caret = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : null;
  if (!caret?.height) return;
  const { zoom } = viewport.get();
  viewport.reveal({ ...viewport.toBoard(caret), width: 0, height: caret.height / zoom }, CARET_MARGIN);
}
