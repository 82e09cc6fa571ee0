/**
 * Makes typing in long pages faster by hiding the table handles, and all blocks and rows that are far outside the
 * window. Otherwise, the browser would calculate the layout of thousands of elements after every letter. Hidden blocks
 * can't be selected, found or printed, so they are shown again before anything other than typing happens.
 */
import { createExtension } from '@blocknote/core';
import { TableHandlesExtension } from '@blocknote/core/extensions';
import { rulesForDistantBlocks } from './distantBlocks.ts';

/** Hiding takes as long as typing a few letters, so it is only worthwhile after some. */
const LETTERS_BEFORE_HIDING = 4;
const PAUSE_MS = 1_000;
/** New blocks push others out of the rendered part, so hide again after this many. */
const MOST_NEW_BLOCKS = 8;
const TYPING_KEYS = new Set(['Backspace', 'Enter', 'Shift', 'Process', 'Unidentified', 'Dead', 'HangulMode']);
const OTHER_EVENTS = ['pointerdown', 'wheel', 'dragenter', 'blur', 'resize', 'beforeprint', 'copy', 'cut', 'paste'];

export const quickTyping = createExtension(({ editor }) => ({
  key: 'quickTyping',
  mount({ dom, signal }) {
    const sheet = new CSSStyleSheet();
    let letters = 0;
    /** The scroll position and the number of blocks when the others were hidden. */
    let hiddenAt: { top: number; blocks: number } | null = null;
    let pause: ReturnType<typeof setTimeout> | undefined;

    const showAll = () => {
      clearTimeout(pause);
      letters = 0;
      if (hiddenAt) sheet.replaceSync('');
      hiddenAt = null;
    };
    const place = () => ({
      top: dom.getBoundingClientRect().top,
      blocks: editor.prosemirrorState.doc.firstChild?.childCount ?? 0,
    });
    const isFarFrom = (before: { top: number; blocks: number }) => {
      const { top, blocks } = place();
      return Math.abs(top - before.top) > innerHeight / 4 || Math.abs(blocks - before.blocks) > MOST_NEW_BLOCKS;
    };
    const hideFarParts = () => {
      // The input method relies on the text before the cursor, which must not change while it composes a syllable.
      if (editor.prosemirrorView?.composing) return;
      if (hiddenAt && isFarFrom(hiddenAt)) showAll();
      if (hiddenAt || letters < LETTERS_BEFORE_HIDING) return;
      const cursor = getSelection()?.anchorNode;
      sheet.replaceSync(
        rulesForDistantBlocks(dom, cursor instanceof Element ? cursor : (cursor?.parentElement ?? null)),
      );
      hiddenAt = place();
    };
    const rest = () => {
      if (editor.prosemirrorView?.composing) pause = setTimeout(rest, PAUSE_MS);
      else showAll();
    };
    const onInput = () => {
      editor.getExtension(TableHandlesExtension)?.hideHandlesIfNotFrozen();
      letters += 1;
      clearTimeout(pause);
      pause = setTimeout(rest, PAUSE_MS);
      // Wait until the letter is in the page.
      setTimeout(hideFarParts);
    };
    const onKey = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) => {
      if (ctrlKey || metaKey || altKey || (key.length > 1 && !TYPING_KEYS.has(key))) showAll();
    };

    document.adoptedStyleSheets.push(sheet);
    dom.addEventListener('beforeinput', onInput, { capture: true, signal });
    window.addEventListener('keydown', onKey, { capture: true, signal });
    for (const type of OTHER_EVENTS) window.addEventListener(type, showAll, { capture: true, passive: true, signal });
    signal.addEventListener('abort', () => {
      clearTimeout(pause);
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet);
    });
  },
}));
