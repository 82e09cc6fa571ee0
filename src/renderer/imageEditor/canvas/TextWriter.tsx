/**
 * The text field for a text layer. The canvas draws the letters; this field receives the keys and shows the caret at
 * the same position.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { findLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { MAX_TEXT_LENGTH } from '../../../shared/imageEditor/imageDocumentShape.ts';
import { cutText } from '../../../shared/records/texts.ts';
import { undoOrRedo } from '../../board/keyboard/shortcuts.ts';
import { layoutTextLayer } from '../document/compositing/textLayers.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import { addLayerAbove, changeLayer, removeLayers } from '../editor/layerEdits.ts';
import { IDENTITY } from '../editor/transformLayer.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { newTextLayer } from '../tools/layerTools.ts';
import { toolOptions } from '../tools/toolOptions.ts';
import styles from './EditorCanvas.module.css';

const measuring = penOf(createCanvas(1, 1));

export function TextWriter() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const { document, ui } = editor;
  const textId = useEditorUi((state) => state.textId);
  const view = useEditorUi((state) => state.view);
  const textStart = useEditorUi((state) => state.textStart);
  const written = useEditorDocument(({ doc }) => findLayer(doc.layers, textId));
  const color = useEditorDocument(({ doc }) => doc.foreground);
  const { text: options } = useStore(toolOptions);
  const layer = written ?? (textId && textStart ? newTextLayer(textId, textStart, options, color) : null);
  const field = useRef<HTMLTextAreaElement>(null);
  const isOpen = layer?.type === 'text';
  /** The layer after the last letter. If it has changed since, undo reverts that change, and not the last letter. */
  const typed = useRef(written);

  useEffect(() => {
    if (!textId) return;
    typed.current = findLayer(document.state.getState().doc.layers, textId);
    field.current?.focus();
    field.current?.select();
    return () => {
      // An empty text layer is deleted, because the user could not find it again.
      const left = findLayer(document.state.getState().doc.layers, textId);
      if (left?.type === 'text' && !left.text.trim()) document.change((doc) => removeLayers(doc, new Set([textId])));
    };
  }, [textId, document]);

  if (!isOpen) return null;
  const { box, step } = layoutTextLayer(measuring, layer);
  const [a, b, c, d, e, f] = layer.matrix ?? IDENTITY;
  const { x, y, zoom } = view;
  const place = [a, b, c, d, layer.x + e, layer.y + f].map((value) => value * zoom);
  const matrix = [...place.slice(0, 4), (place[4] ?? 0) + x, (place[5] ?? 0) + y];
  return (
    <textarea
      ref={field}
      className={styles.writing}
      aria-label={t('text.field')}
      spellCheck={false}
      maxLength={MAX_TEXT_LENGTH}
      value={layer.text}
      style={{
        transform: `matrix(${matrix.join()}) translate(${box.x}px, ${(layer.size - step) / 2}px)`,
        width: box.width + 2,
        height: Math.max(step, box.height),
        font: `${layer.italic ? 'italic ' : ''}${layer.bold ? 'bold ' : ''}${layer.size}px "${layer.font}", sans-serif`,
        lineHeight: `${step}px`,
        textAlign: layer.align,
      }}
      onPointerDown={(event) => event.stopPropagation()}
      onChange={({ currentTarget: { value: text } }) => {
        const nameFor = (words: string) => cutText(words.trim().split('\n')[0] ?? '', 40) || t('layers.textName');
        // A layer that the user has renamed keeps its name.
        const name = layer.name === nameFor(layer.text) ? nameFor(text) : layer.name;
        const next = { ...layer, text, name };
        document.change(
          (doc) => (written ? changeLayer(doc, layer.id, () => next) : addLayerAbove(doc, doc.activeLayerId, next)),
          { mergeKey: `write-${layer.id}` },
        );
        typed.current = findLayer(editor.doc().layers, layer.id);
      }}
      onKeyDown={(event) => {
        const command = undoOrRedo(event.nativeEvent);
        const { canRedo } = document.state.getState();
        // Only the browser can undo single letters, and it redoes them.
        if (command === 'undo' ? written !== typed.current : command && canRedo) {
          event.preventDefault();
          if (command === 'undo') editor.undo();
          else document.redo();
        }
        // The page handles its shortcuts, such as saving.
        if (!event.ctrlKey && !event.metaKey) event.stopPropagation();
        if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        ui.setState({ textId: null });
      }}
    />
  );
}
