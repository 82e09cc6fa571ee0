/**
 * Asks the user before a sheet loads images from other websites. The address of an image can contain the values of cells: a
 * price list from somebody else could otherwise send every price that is typed into it to that person's server. Loading an
 * image also tells that server when the sheet is opened.
 */
import {
  DocBackground,
  DocumentsSpanAndLineExtensionRegistry,
  FormulaDataModel,
  type ISetImageFormulaDataMutationParams,
  SetImageFormulaDataMutation,
} from '@univerjs/preset-sheets-core';
import { createIdentifier, ICommandService, ImageCacheMap, type Injector } from '@univerjs/presets';

/** Returns whether the images of cells may be loaded. Otherwise, `redraw` is called when the user has agreed. */
type MayLoadImages = (redraw?: () => void) => boolean;

const IMayLoadImages = createIdentifier<MayLoadImages>('linked-images.may-load');

/** These are not public. */
interface CellImages {
  _injector: Injector;
}
interface FilledTexts {
  _getTextFillImage?: (address: string) => HTMLImageElement | null;
}
interface CellBackgrounds {
  _drawPageBackgroundImage(context: unknown, address: string | undefined, width: number, height: number): void;
}

/** Changes the editor's own classes, so call it only once. */
export function holdLinkedImages(): void {
  const { getImage } = ImageCacheMap.prototype;
  ImageCacheMap.prototype.getImage = function (type, address, redraw, onError) {
    const { _injector: injector } = this as unknown as CellImages;
    const mayLoad = isEmbedded(address) || injector.get(IMayLoadImages)(redraw);
    return mayLoad ? getImage.call(this, type, address, redraw, onError) : null;
  };

  // The program can't fill texts or open cells with images. Only a manipulated sheet does that, so never load these.
  for (const texts of DocumentsSpanAndLineExtensionRegistry.getData() as FilledTexts[]) {
    const fill = texts._getTextFillImage;
    if (fill) texts._getTextFillImage = (address) => (isEmbedded(address) ? fill.call(texts, address) : null);
  }
  const backgrounds = DocBackground.prototype as unknown as CellBackgrounds;
  const draw = backgrounds._drawPageBackgroundImage;
  backgrounds._drawPageBackgroundImage = function (context, address, width, height) {
    if (address && isEmbedded(address)) draw.call(this, context, address, width, height);
  };
}

/** Returns whether the address contains the image itself. */
function isEmbedded(address: string): boolean {
  return /^(data|blob):/i.test(address);
}

/** `onAsk` is called once for each editor. Its argument loads the images, and all later ones. */
export function askBeforeLoadingImages(injector: Injector, onAsk: (load: () => void) => void): void {
  const commands = injector.get(ICommandService);
  /** The latest image of each formula. */
  const waiting = new Map<string, ISetImageFormulaDataMutationParams['imageFormulaData'][number]>();
  let redrawCells: (() => void) | undefined;
  let hasAsked = false;
  let isAllowed = false;

  function ask(): void {
    if (!hasAsked) onAsk(load);
    hasAsked = true;
  }

  function load(): void {
    isAllowed = true;
    redrawCells?.();
    const formulas = injector.get(FormulaDataModel);
    // Without this check, the image of a deleted formula would cover the new text of its cell.
    const imageFormulaData = [...waiting.values()].filter(({ row, column, sheetId, unitId }) =>
      formulas.getFormulaStringByCell(row, column, sheetId, unitId),
    );
    void commands.executeCommand(SetImageFormulaDataMutation.id, { imageFormulaData }, { onlyLocal: true });
  }

  const mayLoadImages: MayLoadImages = (redraw) => {
    if (isAllowed) return true;
    redrawCells = redraw;
    ask();
    return false;
  };
  injector.add([IMayLoadImages, { useValue: mayLoadImages }]);

  commands.beforeCommandExecuted(({ id, params }) => {
    if (id !== SetImageFormulaDataMutation.id || isAllowed) return;
    const change = params as ISetImageFormulaDataMutationParams;
    for (const image of change.imageFormulaData) waiting.set(`${image.sheetId} ${image.row} ${image.column}`, image);
    change.imageFormulaData = [];
    if (waiting.size > 0) ask();
  });
}
