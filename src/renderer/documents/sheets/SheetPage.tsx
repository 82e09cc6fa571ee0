/*
 * Shows one sheet of a project and ties the shared sheet session to the lifetime of the page. The
 * ids in the parameters decide which sheet is entered and left, and the session's store then
 * drives the title, the banners, the save state and the editor. The mounted editor is kept in one
 * ref that the page and its menu share. Text in an open cell belongs to the editor until
 * finishTyping runs, so leaving, closing the window, ending the editing and deleting all call it
 * before they go on.
 */
import { FilePlus2, Sheet, Trash2 } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { SheetListEntry } from '../../../shared/channels/sheets.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../../../shared/limits.ts';
import { OFFICE_DESKTOP_FLAG } from '../../../shared/office/officeDesktopSwitch.ts';
import type { WorkbookSnapshot } from '../../../shared/office/workbookSnapshot.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { isFlagOn } from '../../bridge/index.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { importWithRetry } from '../../platform/pages/importWithRetry.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { useCanEditProjectItems } from '../../project/access/editRights.ts';
import { exportNameOf } from '../../project/exportNames.ts';
import { type MenuGroup, Message, Opening, RetryButton } from '../../ui/index.ts';
import { EditorToolbar, EditorToolbarMenuButton } from '../items/chrome/EditorToolbar.tsx';
import { DocumentBar, OpenItemChrome } from '../items/chrome/OpenItemChrome.tsx';
import { DocumentBackLink } from '../items/DocumentBackLink.tsx';
import { isDocumentEditable } from '../items/session/documentKind.ts';
import { DocumentBanners } from '../items/status/DocumentBanners.tsx';
import { EditSwitch, SaveState } from '../items/status/SaveState.tsx';
import type { WorkbookEditor } from './editor/workbookEditor.ts';
import { addSheetAsOfficeFile } from './export/sheetAsOfficeFile.ts';
import styles from './SheetPage.module.css';
import { enterSheet, leaveSheet, resolveSheetConflict, saveExcel, titleOf, trashSheet } from './sheetCommands.ts';
import { sheets } from './state/index.ts';
import { SHEET_ERRORS } from './state/sheetKind.ts';

const SheetEditor = loadOnDemand(
  () => importWithRetry(() => import('./editor/SheetEditor.tsx'), { label: 'sheet editor' }),
  () => <Opening />,
);

/** `#/sheets?id=<project>&sheet=<sheet>`, with `canvas` for the board that the user came from. */
export default function SheetPage({ params: { id = '', sheet: sheetId = '', canvas } }: PageProps) {
  const { t } = useTranslation(['sheets', 'pages', 'common']);
  const state = useStore(sheets.store);
  // Undefined while the list of this board doesn't contain the sheet. The title then falls back to
  // an empty string, and the menu is left out.
  const row = useStore(sheets.lists.store, ({ rowsByBoard }) =>
    memberOf(rowsByBoard, id)?.find((one) => one.id === sheetId),
  );
  const canEdit = useCanEditProjectItems(id);
  // A ref instead of state, because cleanups and async functions need the editor of the moment and
  // not that of their render. It is null while no editor is mounted, hence the optional calls.
  const editor = useRef<WorkbookEditor | null>(null);
  // Set in an effect, so it lags one render behind the parameters. When the page goes from sheet a
  // to sheet b, the first render has enteredId a and sheetId b, which counts as loading.
  const [enteredId, setEnteredId] = useState<string | null>(null);
  // Depends on the project only, so switching between its sheets doesn't load the list again. A
  // failed preload is ignored here, as otherwise it would be an unhandled rejection.
  useEffect(() => {
    // Load the editor in parallel with the sheet.
    SheetEditor.preload().catch(() => {});
    void sheets.lists.load(id);
  }, [id]);
  // React runs the cleanup of the old sheet before the effect of the new one, so the session is
  // left before it is entered again.
  useEffect(() => {
    if (!sheetId) return;
    enterSheet(sheetId);
    setEnteredId(sheetId);
    return () => {
      // The editor stores the text of the open cell before this call returns.
      void editor.current?.finishTyping();
      // The id is that of the render that entered the sheet, even if the page already shows
      // another project.
      void leaveSheet(id);
    };
  }, [id, sheetId]);
  // Runs once for the page and not once for each sheet. What watch returns is used as the cleanup.
  useEffect(() => sheets.session.watch(), []);
  // The empty dependency list is enough because the callbacks use only the ref, the shared session
  // and a local variable, none of which go stale.
  useEffect(() => {
    let isClosing = false;
    return windowClose.holdWork({
      freeze() {
        isClosing = true;
      },
      thaw() {
        isClosing = false;
      },
      async drain() {
        await editor.current?.finishTyping();
        // The flag is read after the typing has finished, so a thaw during that wait leads to a
        // plain flush instead of the preparation for closing.
        await (isClosing ? sheets.session.prepareForClose() : sheets.session.flush());
      },
    });
  }, []);

  // Does nothing to the session if no editor is mounted, because the check below needs the same
  // editor before and after the wait.
  async function finishEditing(): Promise<void> {
    const opened = editor.current;
    await opened?.finishTyping();
    // This can take seconds. If the user has opened another sheet since, that one must stay editable.
    if (opened && opened === editor.current) await sheets.session.finishEditing();
  }

  const chrome = { before: <DocumentBackLink boardId={id} canvas={canvas ?? null} /> };
  // A title that hasn't been sent yet wins over the one in the list. An empty string counts as
  // well, so a title that the user has just cleared doesn't come back from the row.
  const title = state.unsentTitle ?? row?.title ?? '';
  // This return must stay below the hooks, because React needs the same hooks in the same order at
  // each render.
  if (state.detailError || !sheetId) {
    // A missing id or a sheet that wasn't found is final. Other errors offer a retry, which enters
    // the same sheet again.
    const isGone = !sheetId || state.detailError === 'sheet_not_found';
    return (
      <OpenItemChrome chrome={chrome} name={title}>
        <Message
          role="alert"
          title={t(isGone ? 'gone' : 'unreachable')}
          detail={t(isGone ? 'goneDetail' : 'unreachableDetail')}
        >
          {!isGone && <RetryButton onRetry={() => enterSheet(sheetId)} />}
        </Message>
      </OpenItemChrome>
    );
  }
  const isEditable = canEdit && isDocumentEditable(state);
  // At first, the state is that of the previous sheet. Its editor would take the focus, and the first typed letters.
  const isLoading = state.detailLoading || enteredId !== sheetId;
  return (
    <OpenItemChrome chrome={chrome}>
      <DocumentBar
        start={
          <TitleField
            // A focused field keeps its text, which would become the title of the next sheet.
            key={sheetId}
            title={title}
            disabled={!isEditable || isLoading}
          />
        }
      >
        <SaveState state={state} />
        <EditSwitch
          key={sheetId}
          state={state}
          canEdit={canEdit}
          idleNotice={t('lease.idle')}
          onEdit={() => void sheets.session.edit()}
          onDone={finishEditing}
        />
        {row && !isLoading && <SheetMenu row={row} title={title} canEdit={isEditable} editor={editor} />}
      </DocumentBar>
      <DocumentBanners
        state={state}
        canEdit={canEdit}
        errors={SHEET_ERRORS}
        words={{
          lockedByYou: t('lease.lockedByYou'),
          newer: t('conflict.newer'),
          locked: t('conflict.locked'),
          gone: t('conflict.gone'),
          keepBoth: t('conflict.keepBoth'),
        }}
        resolveConflict={(choice) =>
          resolveSheetConflict(choice, {
            boardId: id,
            title,
            // Reads the ref when the conflict is resolved and not during the render, so it reaches
            // the editor that is mounted by then.
            finishTyping: async () => editor.current?.finishTyping(),
          })
        }
      />
      {state.contentSaveError === 'sheet_too_large' && (
        <section className={styles.tooLarge} role="alert">
          <strong>{t('tooLarge')}</strong>
          <p>{t('tooLargeDetail')}</p>
        </section>
      )}
      {isLoading ? (
        <Opening />
      ) : (
        <SheetEditor
          key={sheetId}
          workbook={sheets.session.content}
          reloadToken={state.contentReloadToken}
          editable={isEditable}
          onEditor={(opened) => {
            editor.current = opened;
          }}
        />
      )}
    </OpenItemChrome>
  );
}

/**
 * The input keeps its own text, and the session gets a trimmed copy at each change. While the user
 * types "Oak table", the session holds "Oak" after the space, but the field keeps the space.
 */
function TitleField({ title, disabled }: { title: string; disabled: boolean }) {
  const { t } = useTranslation('sheets');
  const field = useRef<HTMLInputElement>(null);
  // The server stores this default for sheets without a title.
  const shown = ownTitle(title);
  // React applies defaultValue only when the input mounts, so later titles are written by hand. A
  // focused field is skipped, as the user's text and cursor would be lost.
  useEffect(() => {
    const { current } = field;
    if (current && current !== document.activeElement) current.value = shown;
  }, [shown]);
  return (
    <input
      ref={field}
      className={styles.title}
      defaultValue={shown}
      placeholder={t('untitled')}
      aria-label={t('titleField')}
      maxLength={MAX_DOCUMENT_TITLE_LENGTH}
      readOnly={disabled}
      onChange={({ currentTarget }) => sheets.session.changeTitle(currentTarget.value.trim())}
      onKeyDown={(event) => {
        // During a composition, for example of Korean or Japanese text, Enter confirms the
        // characters and must not leave the field.
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        // Otherwise, the cell would also receive the key.
        event.preventDefault();
        // Leaving the field saves nothing by itself, because onChange has already passed on each
        // change.
        event.currentTarget.blur();
      }}
    />
  );
}

interface SheetMenuProps {
  row: SheetListEntry;
  title: string;
  canEdit: boolean;
  /**
   * The ref itself is passed, because a new editor in it causes no render. The menu reads it only
   * when an entry runs.
   */
  editor: { readonly current: WorkbookEditor | null };
}

function SheetMenu({ row, title, canEdit, editor }: SheetMenuProps) {
  const { t } = useTranslation('sheets');
  const [isSaving, setSaving] = useState(false);
  const name = titleOf({ title });

  // Starts the calculation and hands over its promise, so the writer decides when to wait for the
  // result. Does nothing while another save runs or no editor is mounted. The entries are enabled
  // again after a failure too, and the error still reaches the caller.
  async function save(write: (calculated: Promise<WorkbookSnapshot>) => Promise<void>): Promise<void> {
    const opened = editor.current;
    if (isSaving || !opened) return;
    setSaving(true);
    await write(opened.calculated()).finally(() => setSaving(false));
  }

  const menu = (): MenuGroup[] => [
    {
      entries: [
        {
          label: t('saveExcel'),
          icon: Sheet,
          disabled: isSaving,
          run: () => void save((calculated) => saveExcel(calculated, exportNameOf(row.boardId, name))),
        },
        canEdit &&
          isFlagOn(OFFICE_DESKTOP_FLAG) && {
            label: t('addExcel'),
            icon: FilePlus2,
            disabled: isSaving,
            run: () => void save((calculated) => addSheetAsOfficeFile(row.boardId, name, calculated)),
          },
      ],
    },
    {
      entries: [
        canEdit && {
          label: t('remove'),
          icon: Trash2,
          danger: true,
          run: () => {
            // Otherwise, the text of an open cell would be saved after the deletion, and fail.
            void editor.current?.finishTyping();
            // The row can hold an older title than the page shows, so the current one replaces it.
            void trashSheet({ ...row, title });
          },
        },
      ],
    },
  ];
  return <EditorToolbar extra={<EditorToolbarMenuButton slot="more" label={t('menuOf', { name })} items={menu} />} />;
}
