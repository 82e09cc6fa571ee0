/*
 * Builds the menu of a page and runs its commands. Printing and saving as PDF need the page as
 * HTML, so they take a detour: the chosen command is put into state, which renders `PagePaper`,
 * which hands its HTML to that command. When the command has ended, the state returns to null and
 * the paper is removed. The other entries act directly.
 */
import { Download, FileText, Printer, Sheet, Trash2 } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { OFFICE_DESKTOP_FLAG } from '../../../../shared/office/officeDesktopSwitch.ts';
import { isFlagOn } from '../../../bridge/index.ts';
import { usePrintShortcut } from '../../../platform/downloads/usePrintShortcut.ts';
import { loadOnDemand } from '../../../platform/pages/loadOnDemand.tsx';
import { exportNameOf } from '../../../project/exportNames.ts';
import type { MenuGroup } from '../../../ui/index.ts';
import { EditorToolbar, EditorToolbarMenuButton } from '../../items/chrome/EditorToolbar.tsx';
import { estimatesOf, saveEstimatesAsExcel } from '../export/estimateWorkbook.ts';
import { savePageAsOfficeFile } from '../export/pageAsOfficeFile.ts';
import { printPage, savePdf, titleOf, trashPage } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import { ZOOM_STEPS } from '../view/pageZoom.ts';
import type { PageView } from '../view/usePageView.ts';

const PagePaper = loadOnDemand(() => import('../export/PagePaper.tsx'));

/** The menu with the actions for the whole page. Viewers of a project can only save and print it. */
export function PageMenu({ page, view, canEdit }: { page: PageRecord; view: PageView; canEdit: boolean }) {
  const { t } = useTranslation('pages');
  // The command that waits for the paper or is running, or null. While it is set, both entries
  // that could start another one are disabled.
  const [leaving, setLeaving] = useState<typeof savePdf | null>(null);
  // The extra function in `setLeaving` is needed because React would call `way` itself as an
  // updater, with the previous state as its argument.
  const leave = (way: typeof savePdf) => () => setLeaving(() => way);
  // Printing takes a moment, and must not start twice.
  usePrintShortcut(() => setLeaving((current: typeof savePdf | null) => current ?? printPage));
  const title = titleOf(page);
  const canSaveAsOfficeFile = canEdit && isFlagOn(OFFICE_DESKTOP_FLAG);
  const saveAs = (kind: 'docx' | 'hwpx') => () => void savePageAsOfficeFile(kind, page);
  // A function, so each call reads the current blocks and offers the Excel entry only if they
  // contain an estimate. Entries whose condition fails are `false`.
  const menu = (): MenuGroup[] => [
    {
      entries: [
        { label: t('savePdf'), icon: Download, disabled: leaving !== null, run: leave(savePdf) },
        canSaveAsOfficeFile && { label: t('office.saveWord'), icon: FileText, run: saveAs('docx') },
        canSaveAsOfficeFile && { label: t('office.saveHangul'), icon: FileText, run: saveAs('hwpx') },
        estimatesOf(pages.detail.blocks()).length > 0 && {
          label: t('office.saveEstimateExcel'),
          icon: Sheet,
          // Reads the blocks again on the click, so that edits made since the menu was built are
          // included.
          run: () => void saveEstimatesAsExcel(pages.detail.blocks(), exportNameOf(page.boardId, title)),
        },
        {
          label: t('print'),
          shortcut: 'Mod+P',
          icon: Printer,
          disabled: leaving !== null,
          run: leave(printPage),
        },
      ],
    },
    {
      heading: t('view.title'),
      entries: [
        { label: t('view.ribbon'), checked: view.hasRibbon, run: () => view.showRibbon(!view.hasRibbon) },
        { label: t('view.ruler'), checked: view.hasRuler, run: () => view.showRuler(!view.hasRuler) },
      ],
    },
    {
      heading: t('view.zoom'),
      entries: ZOOM_STEPS.map((zoom) => ({
        label: `${Math.round(zoom * 100)}%`,
        checked: view.zoom === zoom,
        // The label is rounded because 1.1 * 100 gives 110.00000000000001. The step itself is
        // passed on unrounded, as `checked` compares exactly.
        run: () => view.setZoom(zoom),
      })),
    },
    {
      entries: [canEdit && { label: t('remove'), icon: Trash2, danger: true, run: () => void trashPage(page) }],
    },
  ];
  // The paper stays mounted until the promise of the command settles. `finally` also covers a
  // failure, which would otherwise leave both entries disabled.
  return (
    <>
      <EditorToolbar
        extra={<EditorToolbarMenuButton slot="more" label={t('menuOf', { name: title })} items={menu} />}
      />
      {leaving && (
        <Suspense fallback={null}>
          <PagePaper
            pageId={page.id}
            title={page.title}
            boardId={page.boardId}
            onDocument={(html) => void leaving(html, page).finally(() => setLeaving(null))}
          />
        </Suspense>
      )}
    </>
  );
}
