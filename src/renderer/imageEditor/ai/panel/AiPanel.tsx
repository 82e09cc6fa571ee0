/*
 * Renders the AI tools of the image editor and starts the chosen one. The inputs live in the
 * shared aiPanel store: the fields write to it, and the hooks derive from it the source size and
 * the first reason that blocks a start. A start takes one snapshot of that store, adjusts its
 * quality to the source and passes it to runFromPanel. While that is pending, the start key of the
 * document marks it as busy.
 */
import { Eraser, Expand, ImageMinus, type LucideIcon, Palette, PenLine, Sparkles } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { Size } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { QualityChoice } from '../../../ai/kit/page/QualityChoice.tsx';
import { useIsStarting, whileStarting } from '../../../ai/kit/page/toolState.ts';
import { StyleChoice } from '../../../ai/kit/presets/StyleChoice.tsx';
import { useCanGenerateOn } from '../../../ai/run/teamScope.ts';
import { IMAGE_SIZES, usableQuality } from '../../../ai/tools/quality.ts';
import { commonFailureKeyOf } from '../../../platform/errors/commonFailures.ts';
import { Button, Message, SegmentedControl, SettingsForm, TextArea } from '../../../ui/index.ts';
import { notifyEditor } from '../../editor/notices.ts';
import { boundFrameToImage } from '../../focusExtend/frame.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../../page/editorContext.ts';
import { type AiPanelState, type AiToolId, aiPanel, hasRequest, startKeyOf } from '../aiPanelState.ts';
import { pickOutputSizeForFrame } from '../outputSize.ts';
import { isExtendingFrame, runFromPanel } from '../runFromPanel.ts';
import type { Scope } from '../startEditorRun.ts';
import styles from './AiPanel.module.css';
import { EditRequests } from './EditRequests.tsx';
import { FocusExtendFields } from './FocusExtendFields.tsx';
import { FoundItems } from './FoundItems.tsx';

/**
 * The order here is the order of the buttons. Each id is also part of the translation keys for the
 * tool's name and its run button, so a new tool needs those texts, and its own branch in
 * ToolFields.
 */
const TOOLS: readonly (readonly [AiToolId, LucideIcon])[] = [
  ['imgEdit', PenLine],
  ['erase', Eraser],
  ['cutOut', ImageMinus],
  ['stylise', Palette],
  ['focusExtend', Expand],
  ['create', Sparkles],
];

interface AiPanelProps {
  /** The board that the document belongs to. Its team pays for the run, and its server reads the pictures. */
  boardId: ProjectId | null;
  /**
   * Called when a run has got a job id and the panel state is still the one that was sent.
   */
  onStarted: () => void;
}

/**
 * Tools is a separate component so that its hooks, including the effect that changes the stored
 * quality, run only for users who can generate on this board.
 */
export function AiPanel(props: AiPanelProps) {
  const { t } = useTranslation('imageEditor');
  return useCanGenerateOn(props.boardId) ? <Tools {...props} /> : <Message title={t('ai.membersOnly')} />;
}

function Tools({ boardId, onStarted }: AiPanelProps) {
  const { t } = useTranslation(['imageEditor', 'aiTools', 'img2style']);
  const { editor } = useImageEditor();
  const state = useStore(aiPanel);
  const { tool } = state;
  // The key is made from the document id. AiLockOverlay uses the same key, so it covers the editor
  // for as long as this start is pending.
  const startKey = startKeyOf(editor.doc().docId);
  const isStarting = useIsStarting(startKey);
  const blocked = useBlockReason(state);
  const source = useSourceSize(state);
  useFittingSize();

  async function start(): Promise<void> {
    // Failures end here with a notice, so the promise given to whileStarting does not reject
    // because of them. A known common failure gets its own text, and others get the general one.
    try {
      // This snapshot is both sent and compared by identity afterwards. Zustand creates a new
      // state object when values are merged in, so typing during the start makes the two differ.
      // usableQuality changes only the copy that is sent, and the choice in the store stays as it
      // was.
      const panel = aiPanel.getState();
      const jobId = await runFromPanel(editor, { ...panel, quality: usableQuality(panel.quality, source) }, boardId);
      // The user may already be typing the next request. Without its field, the keys would act as shortcuts.
      if (jobId && aiPanel.getState() === panel) onStarted();
    } catch (error) {
      console.warn('[ai] a tool could not be started on a layer:', messageOf(error));
      notifyEditor(commonFailureKeyOf(error) ?? 'imageEditor:ai.notStarted', { type: 'error' });
    }
  }

  return (
    <SettingsForm className={styles.panel} data-composer>
      <fieldset className={styles.tools} aria-label={t('ai.title')}>
        {TOOLS.map(([id, Icon]) => (
          <button key={id} type="button" aria-pressed={id === tool} onClick={() => aiPanel.setState({ tool: id })}>
            <Icon size={16} strokeWidth={1.6} aria-hidden />
            {t(`ai.names.${id}`)}
          </button>
        ))}
      </fieldset>
      <div className={styles.fields}>
        {tool !== 'create' && tool !== 'focusExtend' && <ScopeChoice scope={state.scope} />}
        <ToolFields state={state} source={source} boardId={boardId} />
      </div>
      <footer className={styles.footer}>
        {blocked && <p>{t(`ai.blocked.${blocked}`)}</p>}
        <Button
          variant="primary"
          icon={Sparkles}
          fullWidth
          busy={isStarting}
          disabled={blocked !== null}
          onClick={() => void whileStarting(startKey, start)}
        >
          {t(`ai.run.${tool}`)}
        </Button>
      </footer>
    </SettingsForm>
  );
}

/** Chooses a size that fits the document, because a small result would look blurred in a large document. */
function useFittingSize(): void {
  const width = useEditorDocument(({ doc }) => doc.width);
  const height = useEditorDocument(({ doc }) => doc.height);
  useEffect(() => {
    // Reading through getState keeps the quality out of the dependencies: the effect runs on
    // mounting and when the document's width or height changes, not when the user switches the
    // tier. A size that the user has chosen is left alone, and so is the quality if no size can be
    // compared, for example in a document with a width of 0.
    const { quality, isSizeChosen } = aiPanel.getState();
    const size = isSizeChosen ? null : pickOutputSizeForFrame(quality.tier, IMAGE_SIZES, { width, height });
    if (size) aiPanel.setState({ quality: { ...quality, size } });
  }, [width, height]);
}

/** Returns the size of the part of the document that the tool sends. */
function useSourceSize({ tool, scope }: AiPanelState): Size | null {
  const { editor } = useImageEditor();
  const doc = useEditorDocument((state) => state.doc);
  const frame = useEditorUi((state) => state.frame);
  // Null until the user has drawn a frame, because this tool works on the frame and not on a
  // layer.
  if (tool === 'focusExtend') return frame;
  // Only a raster layer counts with its own size. Without an active layer, or with one of another
  // type, the size of the document is used.
  const layer = scope === 'layer' ? editor.activeLayer() : undefined;
  return layer?.type === 'raster' ? layer : doc;
}

function ScopeChoice({ scope }: { scope: Scope }) {
  const { t } = useTranslation('imageEditor');
  return (
    <>
      <SegmentedControl
        fullWidth
        aria-label={t('ai.scope')}
        value={scope}
        onChange={(next) => aiPanel.setState({ scope: next as Scope })}
        data={[
          { value: 'picture', label: t('ai.wholePicture') },
          { value: 'layer', label: t('ai.activeLayer') },
        ]}
      />
      {scope === 'picture' && <p className={styles.hint}>{t('ai.visibleSent')}</p>}
    </>
  );
}

interface ToolFieldsProps {
  state: AiPanelState;
  source: Size | null;
  boardId: ProjectId | null;
}

function ToolFields({ state, source, boardId }: ToolFieldsProps) {
  const { t } = useTranslation(['imageEditor', 'img2style']);
  const { tool, quality, style } = state;
  // isSizeChosen stays true once the size has changed here, which stops useFittingSize from
  // replacing it. Going from 2K to 4K sets it, while a change that keeps 2K leaves it as it was.
  // The updater compares with the latest stored quality, not with the one from this render.
  const setQuality = (next: AiPanelState['quality']) =>
    aiPanel.setState(({ quality: last, isSizeChosen }) => ({
      quality: next,
      isSizeChosen: isSizeChosen || next.size !== last.size,
    }));
  // These two tools offer no quality and no text field, so a hint is all they show.
  if (tool === 'erase' || tool === 'cutOut') return <p className={styles.hint}>{t(`ai.hints.${tool}`)}</p>;
  if (tool === 'imgEdit') {
    return (
      <>
        <EditRequests requests={state.requests} boardId={boardId} />
        <FoundItems />
        <QualityChoice source={source} value={quality} onChange={setQuality} />
      </>
    );
  }
  if (tool === 'focusExtend') {
    return (
      <>
        <FocusExtendFields prompt={state.framePrompt} />
        <QualityChoice source={source} value={quality} onChange={setQuality} />
      </>
    );
  }
  if (tool === 'create') {
    return (
      <TextArea
        label={t('ai.createPrompt')}
        hint={t('ai.hints.create')}
        value={state.createPrompt}
        onChange={(createPrompt) => aiPanel.setState({ createPrompt })}
      />
    );
  }
  // From here on the tool is stylise. Zustand merges only the top level of the state, so the other
  // style fields have to be copied, or choosing a domain would drop the wishes.
  const change = (changes: Partial<AiPanelState['style']>) => aiPanel.setState({ style: { ...style, ...changes } });
  return (
    <>
      <StyleChoice
        boardId={boardId}
        domain={style.domain}
        chosenId={style.style?.id ?? null}
        onDomain={(domain) => change({ domain })}
        onChoose={(chosen) => change({ style: chosen })}
      />
      <TextArea
        label={t('img2style:wishes')}
        minRows={2}
        value={style.wishes}
        onChange={(wishes) => change({ wishes })}
      />
      <QualityChoice source={source} value={quality} onChange={setQuality} />
    </>
  );
}

type BlockReason =
  | 'readOnly'
  | 'noSource'
  | 'noLayer'
  | 'storingReference'
  | 'noPrompt'
  | 'noSelection'
  | 'noStyle'
  | 'noFrame'
  | 'smallFrame';

/** Returns the first reason why the tool can't start yet. */
function useBlockReason(state: AiPanelState): BlockReason | null {
  const { tool, scope, requests, isStoringReference, style, createPrompt } = state;
  const { editor } = useImageEditor();
  const hasLayers = useEditorDocument(({ doc }) => doc.layers.length > 0);
  // Undefined without an active layer, which blocks the layer scope just as an adjustment layer
  // does.
  const active = useEditorDocument(() => editor.activeLayer()?.type);
  const hasSelection = useEditorDocument(({ selection }) => selection !== null);
  const frame = useEditorUi((ui) => ui.frame);
  const size = useEditorDocument(({ doc }) => doc);
  // A missing frame counts as usable here, which keeps null out of both frame functions and leaves
  // that case to noFrame. Otherwise the frame must either extend the picture or still leave
  // something when it is bounded to the image.
  const isUsableFrame =
    !frame || isExtendingFrame(frame, size) || boundFrameToImage(frame, size.width, size.height) !== null;
  // The order decides which message the user sees. A read-only document without layers gives
  // readOnly, not noSource. The scope is kept when the tool changes, so noLayer has to exclude
  // create and focusExtend: they show no scope choice, and a leftover layer scope would block them
  // with no way to change it.
  const reasons: readonly (readonly [BlockReason, boolean])[] = [
    ['readOnly', editor.isReadOnly],
    ['noSource', tool !== 'create' && !hasLayers],
    ['noLayer', scope === 'layer' && !['create', 'focusExtend'].includes(tool) && (!active || active === 'adjustment')],
    ['storingReference', tool === 'imgEdit' && isStoringReference],
    ['noPrompt', tool === 'imgEdit' && !requests.some(hasRequest)],
    ['noPrompt', tool === 'create' && !createPrompt.trim()],
    ['noSelection', tool === 'erase' && !hasSelection],
    ['noStyle', tool === 'stylise' && !style.style],
    ['noFrame', tool === 'focusExtend' && !frame],
    ['smallFrame', tool === 'focusExtend' && !isUsableFrame],
  ];
  // Null means that nothing blocks the start, and the run button is enabled exactly then.
  return reasons.find(([, isBlocked]) => isBlocked)?.[0] ?? null;
}
