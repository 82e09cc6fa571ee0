import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { sizeOf } from '../canvas/scene.ts';
import styles from './RichText.module.css';
import { textHtmlOf } from './textData.ts';
import { cssOf, textStyleOf } from './textStyle.ts';

/** The space around the words of a text node. */
const PADDING = 4;

/** Measures a text node that is not on the board yet, so that other nodes can be placed below it. */
export function sizeOfNewText(node: BoardNode): Size {
  const { width, height } = sizeOf(node);
  const words = document.createElement('div');
  words.className = styles.words ?? '';
  words.innerHTML = textHtmlOf(node);
  Object.assign(words.style, cssOf(node), {
    fontSize: `${textStyleOf(node).fontSize}px`,
    position: 'absolute',
    visibility: 'hidden',
    width: `${width - 2 * PADDING}px`,
  });
  document.body.append(words);
  const needed = words.offsetHeight + 2 * PADDING;
  words.remove();
  return { width, height: Math.max(height, needed) };
}
