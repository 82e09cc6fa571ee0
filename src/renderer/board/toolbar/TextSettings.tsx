import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  Bold,
  Italic,
  List,
  type LucideIcon,
  Strikethrough,
  Underline,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { IconButton, NumberField } from '../../ui/index.ts';
import { changeData } from '../actions/selectionEdits.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { NOTE_INK } from '../nodes/sticker/noteColours.ts';
import { run } from '../text/richTextEditing.ts';
import { type TextStyle, textStyleOf } from '../text/textStyle.ts';
import { ColourButton } from './controls.tsx';
import { FontPicker } from './FontPicker.tsx';
import styles from './NodeToolbar.module.css';

const ALIGNMENTS: readonly (readonly [TextStyle['textAlign'], LucideIcon])[] = [
  ['left', AlignLeft],
  ['center', AlignCenter],
  ['right', AlignRight],
];

/** For the marked words while somebody writes, otherwise for all words of the node. */
export function TextSettings({ items }: { items: readonly SceneItem[] }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const isWriting = useCanvasState(({ editing }) => editing !== null);
  const first = items[0];
  if (!first) return null;
  const style = textStyleOf(first.node);
  const change = (next: Partial<TextStyle>, merge?: string) =>
    changeData(canvas, ({ node }) => ({ textStyle: { ...(node.data.textStyle as PlainRecord), ...next } }), merge);
  const [, alignIcon] = ALIGNMENTS.find(([align]) => align === style.textAlign) ?? [null, AlignLeft];
  const nextAlignment =
    ALIGNMENTS[(ALIGNMENTS.findIndex(([align]) => align === style.textAlign) + 1) % 3]?.[0] ?? 'left';
  const mark = (command: string, whole?: () => void) => {
    const editor = document.activeElement;
    if (isWriting && editor instanceof HTMLElement && editor.isContentEditable) run(editor, command);
    else whole?.();
  };
  // The words stay marked while a button is pressed.
  const keepFocus = { onMouseDown: (event: React.MouseEvent) => event.preventDefault(), tipSide: 'top' } as const;
  return (
    <>
      <FontPicker value={style.fontFamily} onChange={(fontFamily) => change({ fontFamily })} />
      <NumberField
        className={styles.size}
        size="sm"
        aria-label={t('style.fontSize')}
        value={style.fontSize}
        min={4}
        max={800}
        onChange={(value) => typeof value === 'number' && change({ fontSize: value }, 'font-size')}
      />
      <ColourButton
        label={t('style.textColour')}
        value={style.color}
        none={t('style.themeColour')}
        shownWithout={first.node.data.stickerShape === 'note' ? NOTE_INK : 'var(--sorn-ink)'}
        onPick={(color) => change({ color })}
      />
      <IconButton
        {...keepFocus}
        icon={Bold}
        label={t('style.bold')}
        shortcut="Mod+B"
        pressed={!isWriting && style.fontWeight >= 600}
        onClick={() => mark('bold', () => change({ fontWeight: style.fontWeight >= 600 ? 400 : 700 }))}
      />
      <IconButton
        {...keepFocus}
        icon={Italic}
        label={t('style.italic')}
        shortcut="Mod+I"
        pressed={!isWriting && style.fontStyle === 'italic'}
        onClick={() => mark('italic', () => change({ fontStyle: style.fontStyle === 'italic' ? 'normal' : 'italic' }))}
      />
      {isWriting && (
        <>
          <IconButton {...keepFocus} icon={Underline} label={t('style.underline')} onClick={() => mark('underline')} />
          <IconButton
            {...keepFocus}
            icon={Strikethrough}
            label={t('style.strike')}
            onClick={() => mark('strikeThrough')}
          />
          <IconButton {...keepFocus} icon={List} label={t('style.list')} onClick={() => mark('insertUnorderedList')} />
        </>
      )}
      <IconButton
        {...keepFocus}
        icon={alignIcon}
        label={t('style.align')}
        onClick={() => change({ textAlign: nextAlignment })}
      />
    </>
  );
}
