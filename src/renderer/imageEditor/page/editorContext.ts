import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { EditorState } from '../document/editorDocument.ts';
import type { DocumentCommands } from '../editor/documentCommands.ts';
import type { EditorUi, ImageEditor } from '../editor/imageEditor.ts';
import type { LayerCommands } from '../editor/layerCommands.ts';

export interface EditorParts {
  editor: ImageEditor;
  layers: LayerCommands;
  commands: DocumentCommands;
}

export const EditorContext = createContext<EditorParts | null>(null);

export function useImageEditor(): EditorParts {
  const parts = useContext(EditorContext);
  if (!parts) throw new Error('This component belongs inside an open document.');
  return parts;
}

export function useEditorDocument<Value>(select: (state: EditorState) => Value): Value {
  return useStore(useImageEditor().editor.document.state, select);
}

export function useEditorUi<Value>(select: (state: EditorUi) => Value): Value {
  return useStore(useImageEditor().editor.ui, select);
}
