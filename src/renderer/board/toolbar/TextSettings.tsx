import { Bold, Italic, List, ListOrdered, type LucideIcon, Strikethrough, Underline } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { changeTextStyle } from '../actions/selectionEdits.ts';
import { hasTextLook, type TextLook, toggleTextLook } from '../actions/textLooks.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { defaultTextColorOf } from '../nodes/nodeTraits.ts';
import { run } from '../text/richTextEditing.ts';
import { type TextStyle, textStyleOf } from '../text/textStyle.ts';
import { ColorButton, FontSizeField, TextAlignButton } from './controls.tsx';
import { FontPicker } from './FontPicker.tsx';
import { NodeIconButton } from './nodeButtons.tsx';

export function TextSettings({ items }: { items: readonly SceneItem[] }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const isWriting = useCanvasState(({ editing }) => editing !== null);
  const first = items[0];
  if (!first) return null;
  const style = textStyleOf(first.node);
  const change = (next: Partial<TextStyle>, merge?: string) => changeTextStyle(canvas, next, merge);
  const lookButton = (look: TextLook, icon: LucideIcon, shortcut: string) => (
    <NodeIconButton
      icon={icon}
      label={t(`style.${look}`)}
      shortcut={shortcut}
      pressed={hasTextLook(style, look)}
      onClick={() => toggleTextLook(canvas, look)}
    />
  );
  return (
    <>
      <FontPicker value={style.fontFamily} onChange={(fontFamily) => change({ fontFamily })} />
      <FontSizeField value={style.fontSize} onChange={(fontSize) => change({ fontSize }, 'font-size')} />
      <ColorButton
        label={t('style.textColour')}
        of="letters"
        value={style.color}
        none={t('style.themeColour')}
        shownWithout={defaultTextColorOf(first.node) || 'var(--sorn-ink)'}
        onPick={(color) => change({ color })}
      />
      {isWriting ? (
        <WordMarks />
      ) : (
        <>
          {lookButton('bold', Bold, 'Mod+B')}
          {lookButton('italic', Italic, 'Mod+I')}
        </>
      )}
      <TextAlignButton value={style.textAlign} onChange={(textAlign) => change({ textAlign })} />
    </>
  );
}

const MARKS = [
  ['bold', Bold, 'bold', 'Mod+B'],
  ['italic', Italic, 'italic', 'Mod+I'],
  ['underline', Underline, 'underline', 'Mod+U'],
  ['strike', Strikethrough, 'strikeThrough', undefined],
  ['list', List, 'insertUnorderedList', undefined],
  ['numberedList', ListOrdered, 'insertOrderedList', undefined],
] as const;

/** Formatting buttons for the selected words while text is being edited. */
function WordMarks() {
  const { t } = useTranslation('canvas');
  const active = useSyncExternalStore(followCaret, marksAtCaret).split(' ');
  return MARKS.map(([label, icon, command, shortcut]) => (
    <NodeIconButton
      key={command}
      icon={icon}
      label={t(`style.${label}`)}
      {...(shortcut && { shortcut })}
      pressed={active.includes(command)}
      onClick={() => {
        const editor = document.activeElement;
        if (editor instanceof HTMLElement && editor.isContentEditable) run(editor, command);
      }}
    />
  ));
}

function followCaret(changed: () => void): () => void {
  const ending = new AbortController();
  for (const event of ['selectionchange', 'input']) {
    document.addEventListener(event, changed, { signal: ending.signal });
  }
  return () => ending.abort();
}

function marksAtCaret(): string {
  return MARKS.flatMap(([, , command]) => (document.queryCommandState(command) ? command : [])).join(' ');
}
