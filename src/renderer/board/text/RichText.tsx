import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { fitToWords, heightForWords } from './fitToWords.ts';
import styles from './RichText.module.css';
import { handleRichTextKey, insertHtmlAtCaret } from './richTextEditing.ts';
import { pastedRichText, sanitizeBoardHtml } from './sanitizeBoardHtml.ts';
import { cssOf, textStyleOf } from './textStyle.ts';

interface RichTextProps {
  node: BoardNode;
  /** Said to who writes in the empty node; left empty, it is simply paper. */
  placeholder?: string;
}

/** The words of a node, and their editor while it is open. */
export function RichText({ node, placeholder }: RichTextProps) {
  const isWriting = useCanvasState(({ editing }) => editing === node.id);
  const html = sanitizeBoardHtml(node.data.textHtml);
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
  useFittingHeight(node);
  return <div ref={element} className={styles.words} style={cssOf(textStyleOf(node))} data-node-content />;
}

/** Larger letters need more room. Only for who chose them: the others get the new height with the letters. */
function useFittingHeight(node: BoardNode): void {
  const canvas = useCanvas();
  const { fontSize, fontFamily, fontWeight } = textStyleOf(node);
  const look = `${fontSize} ${fontFamily} ${fontWeight}`;
  const shown = useRef(look);
  useLayoutEffect(() => {
    if (shown.current === look) return;
    shown.current = look;
    if (canvas.state.getState().selection.nodes.has(node.id)) fitToWords(canvas, node.id, 'font-size');
  }, [canvas, node.id, look]);
}

function TextEditor({ node, html, placeholder }: WordsProps & { placeholder: string | undefined }) {
  const canvas = useCanvas();
  // A new text is one step of undo together with its first words; later each time of writing is one.
  const [merge] = useState(() => (html ? crypto.randomUUID() : `text:${node.id}`));
  const element = useRef<HTMLDivElement>(null);
  // What is written here is the newest; others who write in the same words are seen once it is closed.
  const first = useRef(html);

  useFittingHeight(node);

  useEffect(() => {
    const editor = element.current;
    if (!editor) return;
    editor.innerHTML = first.current;
    editor.focus({ preventScroll: true });
    getSelection()?.selectAllChildren(editor);
    if (first.current) return;
    getSelection()?.collapseToEnd();
  }, []);

  useEffect(
    () => () => {
      const { editing, scene } = canvas.state.getState();
      const left = scene.byId.get(node.id)?.node;
      // Nobody would ever find a text without words again.
      if (editing === node.id || left?.type !== 'textNode' || left.data.textHtml || !canvas.isEditable()) return;
      canvas.edit([{ type: 'nodes.remove', ids: [node.id] }], { merge });
    },
    [canvas, node.id, merge],
  );

  const save = () => {
    const textHtml = sanitizeBoardHtml(element.current?.innerHTML.replace(/^(<br>|\s)+$/, ''));
    const set: PlainRecord = { data: { textHtml } };
    const height = heightForWords(node);
    if (height) set.style = { width: sizeOf(node).width, height };
    canvas.edit([{ type: 'nodes.patch', patches: [{ id: node.id, set }] }], { merge });
    keepCaretInSight(canvas);
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area cannot hold bold words and lists
    <div
      ref={element}
      className={`${styles.words} ${styles.editor} nodrag nopan`}
      style={cssOf(textStyleOf(node))}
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
      onInput={save}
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

const CARET_MARGIN = 12;

/** Nobody should write on below the window's edge without seeing it. */
function keepCaretInSight({ viewport }: BoardCanvasCore): void {
  const selection = getSelection();
  const caret = selection?.rangeCount ? selection.getRangeAt(0).getBoundingClientRect() : null;
  if (!caret?.height) return;
  const { zoom } = viewport.get();
  viewport.reveal({ ...viewport.toBoard(caret), width: 0, height: caret.height / zoom }, CARET_MARGIN);
}
