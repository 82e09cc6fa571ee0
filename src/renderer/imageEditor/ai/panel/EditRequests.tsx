/*
 * Edits the list of change requests in the shared aiPanel store. A request's area is either
 * 'current', which follows the live selection of the document, or a fixed value, where null means
 * the whole picture. Adding a request freezes the areas that were following the selection, and
 * removing one makes the last remaining request follow it again. The fields of a single request
 * report their changes upwards by id, so that a late result still reaches the right request.
 */
import { ImagePlus, Plus, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { IMG_EDIT_MAX_EDIT_REQUESTS } from '../../../../shared/ai/imageEditFeaturePolicy.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Thumbnail } from '../../../ai/kit/source/PictureGrid.tsx';
import { assetsOfBoard } from '../../../ai/kit/source/sourceAssets.ts';
import { Button, IconButton, TextArea } from '../../../ui/index.ts';
import { useEditorDocument, useImageEditor } from '../../page/editorContext.ts';
import { aiPanel, type EditDraft, newRequest } from '../aiPanelState.ts';
import styles from './AiPanel.module.css';
import { FloatingReferencePicker } from './FloatingReferencePicker.tsx';

/** The list of requested changes, each with its own area and reference picture. */
export function EditRequests({ requests, boardId }: { requests: readonly EditDraft[]; boardId: ProjectId | null }) {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  // Only the request added last in this panel takes the focus. Requests that were there when the
  // panel opened do not.
  const [addedId, setAddedId] = useState<string | null>(null);
  const selection = useEditorDocument((state) => state.selection);
  // Storing a reference takes a while. It must not overwrite what the user has typed since.
  const change = (id: string, changes: Partial<EditDraft>) =>
    aiPanel.setState((state) => ({
      requests: state.requests.map((each) => (each.id === id ? { ...each, ...changes } : each)),
    }));

  function remove(removed: EditDraft): void {
    const left = requests.filter((each) => each !== removed);
    // With A fixed and B following the selection, removing B restores A's area as the selection
    // and lets A follow it. Removing A changes no area, because B is still last.
    const last = left.at(-1);
    // The last request uses the current selection. With a fixed area, it would ignore what the user selects next.
    if (last && last.area !== 'current') {
      // The area must become the selection before the request turns to 'current', since the
      // request no longer holds it afterwards.
      editor.document.select(last.area);
      // filter has made a new array, so this write does not touch the requests of the current
      // render.
      left[left.length - 1] = { ...last, area: 'current' };
    }
    aiPanel.setState({ requests: left });
  }

  /** The previous request keeps its area. The next selection belongs to the new request. */
  function add(): void {
    // Adding would freeze the selection, so it has to wait while the editor is busy.
    if (editor.ui.getState().isBusy) return;
    // Read at the moment of the click, not from the last render.
    const { selection } = editor.document.state.getState();
    // With selection S, a request that follows the selection gets S as its fixed area. Without a
    // selection it gets null and keeps applying to the whole picture, whatever is selected later.
    // Areas that are already fixed stay.
    const fix = (each: EditDraft) => (each.area === 'current' ? { ...each, area: selection } : each);
    const added = newRequest();
    // autoFocus works only when a field is mounted, so the id has to be known by the time the new
    // request is first rendered.
    setAddedId(added.id);
    aiPanel.setState((state) => ({ requests: [...state.requests.map(fix), added] }));
  }

  return (
    <>
      {requests.map((request, index) => (
        <Request
          key={request.id}
          request={request}
          number={requests.length > 1 ? index + 1 : null}
          isNew={request.id === addedId}
          boardId={boardId}
          hasArea={request.area === 'current' ? selection !== null : request.area !== null}
          onChange={(changes) => change(request.id, changes)}
          onRemove={() => remove(request)}
        />
      ))}
      {requests.length < IMG_EDIT_MAX_EDIT_REQUESTS && (
        <Button variant="quiet" size="sm" icon={Plus} className={styles.add} onClick={add}>
          {t('ai.addRequest')}
        </Button>
      )}
    </>
  );
}

interface RequestProps {
  request: EditDraft;
  /**
   * Null if there is just one request. The label then has no number and the remove button is
   * hidden, so the list can't be emptied here.
   */
  number: number | null;
  /** The user has just added it, and continues there. */
  isNew: boolean;
  boardId: ProjectId | null;
  /**
   * Tells whether the request is limited to an area, be it the live selection or a fixed one. It
   * only changes the text below the field.
   */
  hasArea: boolean;
  onChange: (changes: Partial<EditDraft>) => void;
  onRemove: () => void;
}

function Request({ request, number, isNew, boardId, hasArea, onChange, onRemove }: RequestProps) {
  const { t } = useTranslation('imageEditor');
  const [isPicking, setPicking] = useState(false);
  // The flag is shared by all requests. While one reference is being stored, none of them can open
  // the picker, and AiPanel blocks the start of an edit.
  const isStoring = useStore(aiPanel, (state) => state.isStoringReference);
  const { prompt, reference } = request;
  return (
    <div className={styles.request}>
      <TextArea
        label={number ? t('ai.numberedRequest', { number }) : t('ai.request')}
        placeholder={t('ai.requestExample')}
        minRows={2}
        maxRows={6}
        autoFocus={isNew}
        value={prompt}
        onChange={(next) => onChange({ prompt: next })}
      />
      <div className={styles.row}>
        <span>{t(hasArea ? 'ai.inSelection' : 'ai.inWhole')}</span>
        {number !== null && <IconButton icon={X} size="sm" label={t('ai.removeRequest')} onClick={onRemove} />}
      </div>
      {reference ? (
        <div className={styles.row}>
          <span className={styles.picture}>
            <Thumbnail assets={assetsOfBoard(reference.boardId)} assetId={reference.assetId} />
          </span>
          <span>{reference.label}</span>
          <IconButton
            icon={X}
            size="sm"
            label={t('ai.removeReference')}
            onClick={() => onChange({ reference: null })}
          />
        </div>
      ) : (
        <FloatingReferencePicker
          open={isPicking}
          boardId={boardId}
          onClose={() => setPicking(false)}
          onPick={(picked) => onChange({ reference: picked })}
        >
          <Button
            variant="quiet"
            size="sm"
            icon={ImagePlus}
            className={styles.add}
            disabled={isStoring}
            onClick={() => setPicking(true)}
          >
            {t('ai.addReference')}
          </Button>
        </FloatingReferencePicker>
      )}
    </div>
  );
}
