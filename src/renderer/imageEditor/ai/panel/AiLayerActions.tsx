/*
 * Shows the buttons for a layer that came from an AI run. Comparing only switches comparedId in
 * the editor's UI state, which other parts of the editor can read. Reopening hands the recipe to
 * reopenRecipe and tells the parent through onReopened once that has worked. The second button
 * needs the right to generate on the board, while comparing does not.
 */
import { Columns2, Repeat2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { ImageLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import { reportUnreadSettings } from '../../../ai/kit/page/openTool.ts';
import { useCanGenerateOn } from '../../../ai/run/teamScope.ts';
import { Button } from '../../../ui/index.ts';
import { notifyEditor } from '../../editor/notices.ts';
import { useEditorUi, useImageEditor } from '../../page/editorContext.ts';
import { type layerRecipeReference, reopenRecipe } from '../reopenRecipe.ts';
import styles from './AiPanel.module.css';

interface AiLayerActionsProps {
  layer: ImageLayer;
  /**
   * Excludes null, so the parent has to check the result of layerRecipeReference before it renders
   * these actions.
   */
  recipe: NonNullable<ReturnType<typeof layerRecipeReference>>;
  boardId: ProjectId | null;
  onReopened: () => void;
}

/** Actions for a layer that the AI has created: compare the picture without it, and reopen its settings. */
export function AiLayerActions({ layer, recipe, boardId, onReopened }: AiLayerActionsProps) {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const canGenerate = useCanGenerateOn(boardId);
  const [isReading, setReading] = useState(false);
  const reopen = async () => {
    setReading(true);
    // The catch turns a rejection into a plain value, so the busy state below is cleared after a
    // failure too. The notice about absent settings needs exactly false: if the handler returns
    // undefined, no second message appears.
    const isThere = await reopenRecipe(editor, recipe, layer, boardId).catch(reportUnreadSettings);
    setReading(false);
    if (isThere) onReopened();
    else if (isThere === false) notifyEditor('imageEditor:ai.noSettings');
  };
  return (
    <div className={styles.layerActions}>
      <CompareToggle layerId={layer.id} />
      {/* Cutting out the subject has no settings. */}
      {recipe.tool !== 'cutOut' && canGenerate && (
        <Button size="sm" icon={Repeat2} busy={isReading} onClick={() => void reopen()}>
          {t('ai.again')}
        </Button>
      )}
    </div>
  );
}

function CompareToggle({ layerId }: { layerId: string }) {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  // comparedId holds a single id, so starting a comparison on one layer ends the one on another.
  const isComparing = useEditorUi(({ comparedId }) => comparedId === layerId);
  return (
    <fieldset aria-label={t('compare.title')}>
      <Button
        size="sm"
        icon={Columns2}
        aria-pressed={isComparing}
        onClick={() => editor.ui.setState({ comparedId: isComparing ? null : layerId })}
      >
        {t(isComparing ? 'compare.close' : 'compare.open')}
      </Button>
    </fieldset>
  );
}
