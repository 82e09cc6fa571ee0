import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { createNewImageDocument } from '../document/documentActions.ts';
import { createEditorDocument } from '../document/editorDocument.ts';
import { EditorWorkspace } from './EditorWorkspace.tsx';

export default function ImageEditorPage(_: PageProps) {
  const { t } = useTranslation(['imageEditor', 'common']);
  const [opened] = useState(() => {
    const { doc, canvases } = createNewImageDocument({ width: 1600, height: 1000 }, 'white');
    return createEditorDocument(doc, canvases);
  });
  return <EditorWorkspace document={opened} boardId={null} start={t('title')} fileMenu={() => []} onSave={() => {}} />;
}
