/*
 * Shows the controls for texts and applies what the user picks. The values come from the text
 * being edited or, without one, from the active layer if it is a text. Without such a layer, they
 * come from the stored text options and the document's foreground color. Font, size, leading,
 * alignment, bold and italic go through `set`, which writes the stored options and then the layer.
 * Color, underline and strikethrough go through `change`, which writes the layer alone; a picked
 * color also becomes the foreground.
 */
import { AlignCenter, AlignLeft, AlignRight, Bold, Italic, Strikethrough, Underline } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { findLayer, type TextLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { IconButton, Select } from '../../ui/index.ts';
import { changeLayer } from '../editor/layerEdits.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { setToolOptions, toolOptions } from '../tools/toolOptions.ts';
import { Amount } from './Amount.tsx';
import { ColorPopover } from './ColorPopover.tsx';
import { availableFonts } from './fonts.ts';
import styles from './OptionBar.module.css';

const LINES = [
  ['underline', Underline],
  ['strike', Strikethrough],
] as const;
const ALIGNMENTS = [
  ['left', AlignLeft],
  ['center', AlignCenter],
  ['right', AlignRight],
] as const;

/** Changes the selected text layer, and the defaults for new texts. */
export function TextOptions() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const options = useStore(toolOptions).text;
  const textId = useEditorUi((state) => state.textId);
  // A new text has no layer before its first letter. Until then, the previous text may be active and must not change.
  const active = useEditorDocument(({ doc }) => findLayer(doc.layers, textId ?? doc.activeLayerId));
  // Null for a layer of another type too. The controls then show the defaults, and `change` does
  // nothing.
  const layer = active?.type === 'text' ? active : null;
  const { font, size, leading, align, bold, italic } = layer ?? options;
  const foreground = useEditorDocument(({ doc }) => doc.foreground);
  // The color has no place in the stored text options. A new text is shown with the foreground
  // color instead.
  const color = layer?.color ?? foreground;
  const [isColorOpen, setColorOpen] = useState(false);
  const fonts = availableFonts();
  const change = (changes: Partial<TextLayer>) => {
    // This stops only the change of the layer. In a read-only document, `set` has already stored
    // the new defaults when it gets here.
    if (!layer || editor.isReadOnly) return;
    // The key combines the layer and the names of the changed fields. For a layer with the id 7,
    // two size changes share `text-7-size`, while a font change gets `text-7-font`.
    const mergeKey = `text-${layer.id}-${Object.keys(changes).join()}`;
    editor.document.change((doc) => changeLayer(doc, layer.id, () => ({ ...layer, ...changes })), { mergeKey });
  };
  // The type is limited to the fields that also exist as defaults for new texts.
  const set = (changes: Partial<Pick<TextLayer, 'font' | 'size' | 'leading' | 'align' | 'bold' | 'italic'>>) => {
    setToolOptions('text', changes);
    change(changes);
  };
  return (
    <>
      <Select
        className={styles.font}
        aria-label={t('text.font')}
        allowDeselect={false}
        size="sm"
        searchable
        data={fonts.includes(font) ? fonts : [font, ...fonts]}
        value={font}
        onChange={(next) => next && set({ font: next })}
      />
      <Amount
        label={t('options.size')}
        value={Math.round(size)}
        min={4}
        max={2000}
        unit="px"
        onChange={(next) => set({ size: next })}
      />
      <Amount
        label={t('text.leading')}
        value={leading}
        min={50}
        max={300}
        onChange={(next) => set({ leading: next })}
      />
      <ColorPopover
        color={color}
        isOpen={isColorOpen}
        position="bottom-start"
        onClose={() => setColorOpen(false)}
        onPick={(next) => {
          // Needed even if no text is selected: the shown color is then the foreground, so without
          // this call a pick would have no effect.
          editor.setColors({ foreground: next });
          change({ color: next });
        }}
      >
        <button
          type="button"
          className={styles.color}
          aria-label={`${t('text.color')} ${color}`}
          aria-pressed={isColorOpen}
          style={{ background: color }}
          onClick={() => setColorOpen(!isColorOpen)}
        />
      </ColorPopover>
      <div className={styles.cluster}>
        <IconButton icon={Bold} size="sm" label={t('text.bold')} pressed={bold} onClick={() => set({ bold: !bold })} />
        <IconButton
          icon={Italic}
          size="sm"
          label={t('text.italic')}
          pressed={italic}
          onClick={() => set({ italic: !italic })}
        />
        {layer &&
          LINES.map(([name, icon]) => (
            <IconButton
              key={name}
              icon={icon}
              size="sm"
              label={t(`text.${name}`)}
              pressed={layer[name]}
              onClick={() => change({ [name]: !layer[name] })}
            />
          ))}
        {ALIGNMENTS.map(([value, icon]) => (
          <IconButton
            key={value}
            icon={icon}
            size="sm"
            label={t(`text.${value}`)}
            pressed={align === value}
            onClick={() => set({ align: value })}
          />
        ))}
      </div>
    </>
  );
}
