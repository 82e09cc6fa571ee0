import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../ui/index.ts';
import { FramePrompt } from '../../focusExtend/FramePrompt.tsx';
import { useEditorDocument, useEditorUi, useImageEditor } from '../../page/editorContext.ts';
import { aiPanel } from '../aiPanelState.ts';
import { isExtendingFrame } from '../runFromPanel.ts';
import styles from './AiPanel.module.css';

/** The default margin on each side, as a share of the document's size. */
const EXTENSION = 0.2;

/** Shows the frame on the canvas while this tool is selected. */
export function FocusExtendFields({ prompt }: { prompt: string }) {
  const { t } = useTranslation(['imageEditor', 'focusExtend']);
  const { editor } = useImageEditor();
  const { width, height } = useEditorDocument(({ doc }) => doc);
  const frame = useEditorUi((state) => state.frame);
  const isExtended = frame !== null && isExtendingFrame(frame, { width, height });

  const show = (share: number) =>
    editor.ui.setState({
      frame: {
        x: Math.round(width * share),
        y: Math.round(height * share),
        width: Math.round(width * (1 - 2 * share)),
        height: Math.round(height * (1 - 2 * share)),
      },
    });

  // biome-ignore lint/correctness/useExhaustiveDependencies: must not reset the frame that the user has adjusted
  useEffect(() => {
    // Reopened settings already have a frame.
    if (!editor.ui.getState().frame) show(0.25);
    return () => editor.ui.setState({ frame: null });
  }, [editor]);

  return (
    <>
      <p className={styles.hint}>{t('focusExtend:hint')}</p>
      <div className={styles.row}>
        <Button size="sm" onClick={() => show(0.25)}>
          {t('focusExtend:focusMiddle')}
        </Button>
        <Button size="sm" onClick={() => show(-EXTENSION)}>
          {t('focusExtend:extendAll')}
        </Button>
      </div>
      <FramePrompt
        state={isExtended ? 'outside' : 'inside'}
        value={prompt}
        onChange={(framePrompt) => aiPanel.setState({ framePrompt })}
      />
    </>
  );
}
