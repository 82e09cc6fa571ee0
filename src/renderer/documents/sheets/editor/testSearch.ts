/** Opens workbooks in tests, with the editor's search, but without its screen. */
import {
  IRenderManagerService,
  ScrollToCellCommand,
  SheetsSelectionsService,
  UniverSheetsNumfmtPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  FindReplaceService,
  IFindReplaceService,
  SheetsFindReplaceController,
} from '@univerjs/preset-sheets-find-replace';
import {
  CommandType,
  ICommandService,
  type IRange,
  IUniverInstanceService,
  type IWorkbookData,
  type IWorksheetData,
  LocaleType,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { EMPTY, filter, firstValueFrom } from 'rxjs';

/** Opens a workbook with one tab, in which these cells are selected. */
export function openSearchedWorkbook(cellData: IWorksheetData['cellData'], selected: IRange) {
  const univer = new Univer({ locale: LocaleType.KO_KR, locales: { [LocaleType.KO_KR]: {} } });
  univer.registerPlugin(UniverSheetsPlugin);
  univer.registerPlugin(UniverSheetsNumfmtPlugin);
  const workbook = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, {
    id: 'w',
    sheetOrder: ['s'],
    sheets: { s: { id: 's', rowCount: 9, columnCount: 9, cellData } },
  });
  const injector = univer.__getInjector();
  const skeletons = { currentSkeleton$: EMPTY, getCurrentSkeleton: () => null };
  injector.add([
    IRenderManagerService,
    { useValue: { getRenderUnitById: () => ({ with: () => skeletons }) } as never },
  ]);
  injector.add([IFindReplaceService, { useClass: FindReplaceService }]);
  injector.add([SheetsFindReplaceController]);
  const scroll = { id: ScrollToCellCommand.id, type: CommandType.COMMAND, handler: () => true };
  injector.get(ICommandService).registerCommand(scroll);
  injector.get(IUniverInstanceService).focusUnit('w');
  const select = (range: IRange) =>
    injector.get(SheetsSelectionsService).setSelections('w', 's', [{ range, primary: null, style: null }]);
  select(selected);
  const service = injector.get(IFindReplaceService);
  return {
    injector,
    service,
    sheet: workbook.getActiveSheet(),
    select,
    selected: () => injector.get(SheetsSelectionsService).getCurrentLastSelection()?.range,
    async find(text: string, { canReplace = true } = {}): Promise<void> {
      service.start(canReplace);
      service.changeFindString(text);
      service.find();
      await firstValueFrom(service.state$.pipe(filter(({ findCompleted }) => findCompleted)));
    },
    close: () => univer.dispose(),
  };
}
