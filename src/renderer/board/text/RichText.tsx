import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { showUnusedFiles } from '../../platform/errors/fileNotices.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { hasImages } from '../clipboard/hasImages.ts';
import { isLetter, WAITING_FIELD } from '../keyboard/isEditableTarget.ts';
import { heightForText } from './fitHeightToText.ts';
import styles from './RichText.module.css';
import { replaceHtmlKeepingCaret } from './replaceHtmlKeepingCaret.ts';
import { handleRichTextKey, insertHtmlAtCaret } from './richTextEditing.ts';
import { pastedRichText, sanitizeBoardHtml } from './sanitizeBoardHtml.ts';
import { withShownText } from './shownText.ts';
import { type TextData, textHtmlOf } from './textData.ts';
import { cssOf } from './textStyle.ts';
import { createTextSync, type TextSync } from './textSync.ts';
import { undoSetting } from './undoSetting.ts';
import { selectedArea, zoomInOnText } from './zoomInOnText.ts';

interface RichTextProps {
  node: BoardNode;
  /** The hint in an empty text field. Without it, the node is simply empty. */
  placeholder?: string;
}

/**
 * Shows the text of a node, or its editor while the text is being edited. The editor of a new shape has the focus before
 * the first letter is typed, because input methods can compose Hangul only in a focused editor.
 */
export function RichText({ node, placeholder }: RichTextProps) {
  const isWriting = useCanvasState(({ editing }) => editing === node.id);
  const isWaiting = useCanvasState(({ awaitingText }) => awaitingText === node.id);
  const html = textHtmlOf(node);
  return isWriting || isWaiting ? (
    <TextEditor node={node} html={html} placeholder={placeholder} isWaiting={isWaiting} />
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

interface TextEditorProps extends WordsProps {
  placeholder: string | undefined;
  /** Until the first letter is typed, the other keys and the pointer belong to the board. */
  isWaiting: boolean;
}

function TextEditor({ node, html, placeholder, isWaiting }: TextEditorProps) {
  const canvas = useCanvas();
  const style = cssOf(node);
  // The creation of a text and its first words are one undo step. Later, each editing session is a step of its own.
  const step = useRef('');
  step.current ||= html || node.type !== 'textNode' ? newStep(node.id) : `text:${node.id}`;
  const element = useRef<HTMLDivElement>(null);
  const first = useRef(html);
  const sync = useRef<TextSync>(null);
  const isComposing = useRef(false);
  const [opened] = useState(() => canvas.board.history().undoEntries.at(-1));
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
      // When the editor closes, the board already shows the text without the last empty line.
      const height = editor.isConnected ? heightForText(current.current) : null;
      if (height) set.style = { width: sizeOf(current.current).width, height };
      canvas.edit([{ type: 'nodes.patch', patches: [{ id: current.current.id, set }] }], { merge: step.current });
    };
    const show = (words: string) => {
      replaceHtmlKeepingCaret(editor, words);
      // Start a new undo step, so that undo does not revert changes of others.
      step.current = newStep(current.current.id);
    };
    const target = { read: () => editedHtml(editor), show, save, canWait: isEmptyLineAdded };
    sync.current = createTextSync(target, first.current);
    return () => {
      const stored = canvas.state.getState().scene.byId.get(current.current.id)?.node;
      if (stored && canvas.isEditable()) sync.current?.(textHtmlOf(stored), false, true);
    };
  }, [canvas]);

  useEffect(() => sync.current?.(html, isComposing.current), [html]);

  useEffect(() => {
    return isWaiting || !element.current ? undefined : zoomInOnText(canvas, element.current);
  }, [canvas, isWaiting]);

  useEffect(
    () => () => {
      const { editing, scene } = canvas.state.getState();
      const left = scene.byId.get(node.id)?.node;
      // Delete a text node that was left empty, because it is invisible.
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
      style={style}
      role="textbox"
      tabIndex={0}
      aria-multiline
      aria-label={placeholder}
      contentEditable
      suppressContentEditableWarning
      // Otherwise, the on-screen keyboard of a tablet would cover the shape that was just drawn.
      inputMode={isWaiting ? 'none' : undefined}
      data-node-content
      data-own-escape={isWaiting ? undefined : true}
      data-own-pointer={isWaiting ? undefined : true}
      data-placeholder={placeholder}
      {...{ [WAITING_FIELD]: isWaiting || undefined }}
      onInput={() => {
        if (isWaiting) canvas.editText(node.id);
        compare();
        scrollCaretIntoView(canvas);
      }}
      onCompositionStart={() => {
        isComposing.current = true;
      }}
      onCompositionEnd={() => {
        isComposing.current = false;
        compare();
      }}
      onKeyDown={({ nativeEvent }) => {
        // Space moves the board. No text begins with it.
        if (isWaiting && (nativeEvent.key === ' ' || !isLetter(nativeEvent))) return;
        nativeEvent.stopPropagation();
        if (nativeEvent.key === 'Escape' && !nativeEvent.isComposing) canvas.editText(null);
        else if (element.current && !undoSetting(canvas, nativeEvent, opened))
          handleRichTextKey(element.current, nativeEvent);
      }}
      onPaste={(event) => {
        if (isWaiting) return;
        event.preventDefault();
        event.stopPropagation();
        const plain = event.clipboardData.getData('text/plain');
        const html = withShownText(event.clipboardData.getData('text/html'), plain);
        const pasted = html && pastedRichText(html);
        // Without text, for example when an image was copied, these would delete the selected text.
        if (pasted) {
          insertHtmlAtCaret(element.current, pasted);
          if (hasImages(html)) showUnusedFiles('pasted');
        } else if (plain && !html) document.execCommand('insertText', false, plain);
        else if (event.clipboardData.files.length || /<img|data-asset-id/.test(html)) showUnusedFiles('pasted');
      }}
    />
  );
}

const newStep = (nodeId: string) => `words:${nodeId}:${crypto.randomUUID()}`;

function editedHtml(editor: HTMLElement): string {
  // Empty lines and lists don't count as text. With `white-space: pre-wrap`, the browser inserts newline characters instead of <br>.
  return withSeparateLines(sanitizeBoardHtml(editor.textContent?.trim() && editor.innerHTML.replaceAll('\n', '<br>')));
}

/** The browser may put the lines below a new one into its element. Then the texts of two people can't be merged well. */
function withSeparateLines(html: string): string {
  if (!/<div>(?:(?!<\/div>).)*<div>/.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (let line = body.querySelector('div > div'); line; line = body.querySelector('div > div')) {
    const outer = line.parentElement as HTMLElement;
    const rest = document.createElement('div');
    while (line.nextSibling) rest.append(line.nextSibling);
    outer.after(line, ...(rest.hasChildNodes() ? [rest] : []));
    if (!outer.hasChildNodes()) outer.remove();
  }
  // The line break of an empty line stays when a letter is typed before it.
  return body.innerHTML.replace(/(?<=[^>])<br>(?=<\/div>)/g, '');
}

/**
 * An empty line is saved with its first letter. If two people start a line at the same time, nobody could tell the two
 * empty lines apart, and both would write in the same one.
 */
function isEmptyLineAdded(before: string, after: string): boolean {
  const [filled, stillFilled] = [before, after].map((html) => html.replaceAll(/<div><br><\/div>|(?:<br>)+$/g, ''));
  return after.length > before.length && filled === stillFilled;
}

const CARET_MARGIN = 12;

/** Scrolls the board if the caret is outside the window. */
function scrollCaretIntoView({ viewport }: BoardCanvasCore): void {
  const caret = selectedArea();
  if (!caret) return;
  const { zoom } = viewport.get();
  viewport.reveal({ ...viewport.toBoard(caret), width: 0, height: caret.height / zoom }, CARET_MARGIN);
}
