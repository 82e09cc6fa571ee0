/** Lets the user plan a room step by step, and creates a picture of it with the AI. */

import { RotateCcw } from 'lucide-react';
import { type KeyboardEvent, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { addToast, Button, dismissToast } from '../../ui/index.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { failureText } from '../run/failures.ts';
import { recipeHasBriefContent } from './brief/conceptBrief.ts';
import { RoomStage } from './stage/RoomStage.tsx';
import { CameraStep } from './steps/CameraStep.tsx';
import { FurnitureStep } from './steps/FurnitureStep.tsx';
import { RoomStep } from './steps/RoomStep.tsx';
import { StepList } from './steps/StepList.tsx';
import { SurfaceStep } from './steps/SurfaceStep.tsx';
import { WishesStep } from './steps/WishesStep.tsx';
import { CONCEPT_TOOL } from './submitConcept.ts';
import { type ConceptEditor, stepsOf, useConceptEditor } from './useConceptEditor.ts';

const NEW_START_TOAST = 'concept-new-start';

export default function ConceptPage({ params }: PageProps) {
  const { t } = useTranslation('common');
  const session = useTool(CONCEPT_TOOL, params);
  const editor = useConceptEditor(session);
  const { step, brief } = editor;
  const steps = stepsOf(brief.domain);
  const next = steps[steps.indexOf(step) + 1];
  // A later answer would clear the room that the user has opened since.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reopened result replaces the room
  useEffect(() => () => dismissToast(NEW_START_TOAST), [session.restoreId]);

  async function generate(): Promise<void> {
    try {
      const { generateImage } = await import('./generateImage.ts');
      await session.whileStarting(() => generateImage(session, brief, t('conceptToImage.title')));
    } catch (error) {
      console.warn('[C2I] captureRoom failed', messageOf(error));
      addToast({ type: 'error', message: failureText(messageOf(error), 'common:conceptToImage.labels.captureFailed') });
    }
  }

  function goOn(): void {
    if (!next) return void generate();
    // A reopened room is already confirmed. Changing it would replace the saved plan, although the user is only looking.
    if (step === 'camera' && !brief.cameraViewConfirmed) editor.change({ cameraViewConfirmed: true });
    editor.goTo(next);
  }

  const stage = <RoomStage editor={editor} />;
  // The room itself is the source, so no source picture is shown. Only a run has one: the view that it was started
  // with.
  const isRunShown = session.shown !== null;
  return (
    <ToolPage
      session={isRunShown ? session : { ...session, source: null }}
      startsWithoutHistory
      settings={
        // biome-ignore lint/a11y/noStaticElementInteractions: only handles key presses of the fields inside
        <div onKeyDown={leaveFieldOnEnter}>
          <StepList editor={editor}>
            <StepFields editor={editor} boardId={session.boardId} />
          </StepList>
          {recipeHasBriefContent(session.settings) && (
            <Button size="sm" variant="quiet" icon={RotateCcw} onClick={() => confirmNewStart(editor, t)}>
              {t('conceptToImage.actions.startAnew')}
            </Button>
          )}
        </div>
      }
      action={{
        label: t(next ? 'conceptToImage.actions.next' : 'conceptToImage.actions.generate'),
        isPossible: true,
        run: goOn,
      }}
      empty={stage}
    />
  );
}

function StepFields({ editor, boardId }: { editor: ConceptEditor; boardId: ProjectId | null }) {
  switch (editor.step) {
    case 'room':
      return <RoomStep editor={editor} />;
    case 'surfaceInput':
      return <SurfaceStep editor={editor} boardId={boardId} />;
    case 'furniture':
      return <FurnitureStep editor={editor} boardId={boardId} />;
    case 'camera':
      return <CameraStep editor={editor} />;
    case 'wishes':
      return <WishesStep editor={editor} boardId={boardId} />;
  }
}

/** The fields of a room apply what was typed when they lose the focus. */
function leaveFieldOnEnter(event: KeyboardEvent): void {
  const { target, key, nativeEvent } = event;
  if (key !== 'Enter' || nativeEvent.isComposing || !(target instanceof HTMLInputElement)) return;
  event.preventDefault();
  target.blur();
}

function confirmNewStart({ startAnew }: ConceptEditor, t: ReturnType<typeof useTranslation<'common'>>['t']): void {
  addToast({
    type: 'warning',
    title: t('conceptToImage.sidebar.newStartConfirmTitle'),
    message: t('conceptToImage.sidebar.newStartConfirmMessage'),
    duration: 0,
    replaceKey: NEW_START_TOAST,
    actions: [
      { label: t('conceptToImage.sidebar.newStartConfirmOk'), onClick: startAnew },
      { label: t('conceptToImage.sidebar.newStartConfirmCancel'), onClick: () => {} },
    ],
  });
}
