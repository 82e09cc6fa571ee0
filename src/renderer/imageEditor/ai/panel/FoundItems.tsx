import { ScanSearch } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { AnalysisItem } from '../../../ai/regions/analysis/analysisItems.ts';
import { isDailyLimit } from '../../../ai/regions/analysis/sceneAnalysis.ts';
import { commonFailureKeyOf } from '../../../platform/errors/commonFailures.ts';
import { Button } from '../../../ui/index.ts';
import { notifyEditor } from '../../editor/notices.ts';
import { useImageEditor } from '../../page/editorContext.ts';
import { aiPanel } from '../aiPanelState.ts';
import { analyzeEditorPicture, areaOfItem, itemInDocument, pictureOf } from '../pictureAnalysis.ts';
import styles from './AiPanel.module.css';

/** Lists the surfaces and objects in the picture. A click selects one, so that the edit only changes this item. */
export function FoundItems() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const { docId } = editor.doc();
  const found = useStore(aiPanel, (state) => state.found);
  const items = found?.doc.docId === docId ? found.items : [];
  const [isSearching, setSearching] = useState(false);

  async function search(): Promise<void> {
    setSearching(true);
    try {
      const doc = editor.doc();
      const analysis = await analyzeEditorPicture(pictureOf(editor));
      aiPanel.setState({ found: { doc, items: analysis.items } });
      if (analysis.items.length === 0) notifyEditor('imageEditor:ai.nothingFound');
    } catch (error) {
      console.warn('[image editor] the picture could not be analyzed:', messageOf(error));
      if (isDailyLimit(error)) notifyEditor('regions:analysisLimit', { type: 'warning' });
      else notifyEditor(commonFailureKeyOf(error) ?? 'imageEditor:ai.notAnalyzed', { type: 'error' });
    }
    setSearching(false);
  }

  async function select(item: AnalysisItem): Promise<void> {
    const current = found && itemInDocument(item, found.doc, editor.doc());
    const area = current && (await editor.work(() => areaOfItem(editor, current)));
    if (area) editor.document.select(area);
    else if (area === null) notifyEditor('imageEditor:notices.noObject');
  }

  return (
    <div className={styles.found}>
      <Button variant="quiet" size="sm" icon={ScanSearch} busy={isSearching} onClick={() => void search()}>
        {t(items.length ? 'ai.findAgain' : 'ai.find')}
      </Button>
      {items.length > 0 && (
        <ul aria-label={t('ai.found')}>
          {items.map((item) => (
            <li key={item.id}>
              <Button size="sm" onClick={() => void select(item)}>
                {item.label}
              </Button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
