import {
  CalculationMode,
  DocBackground,
  DocumentsSpanAndLineExtensionRegistry,
  SetRangeValuesMutation,
} from '@univerjs/preset-sheets-core';
import { ImageCacheMap, ImageSourceType } from '@univerjs/presets';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { askBeforeLoadingImages, holdLinkedImages } from './linkedImages.ts';
import { openTestWorkbook } from './testWorkbook.ts';

const loaded: string[] = [];

class FakeImage {
  set src(address: string) {
    loaded.push(address);
  }
}

beforeEach(() => {
  loaded.length = 0;
  vi.stubGlobal('Image', FakeImage);
});

afterEach(() => vi.unstubAllGlobals());

beforeAll(holdLinkedImages);

test('loads the images of formulas only after the user has agreed', async () => {
  const cellData = {
    0: { 0: { v: 4200 }, 1: { f: '=IMAGE("https://shop.example/?price="&A1)' } },
    1: { 1: { f: '=IMAGE("https://shop.example/old")' } },
  };
  const options = { initialFormulaComputing: CalculationMode.FORCED };
  const { injector, commands, close } = openTestWorkbook({ Prices: { cellData } }, options);
  const onAsk = vi.fn<(load: () => void) => void>();
  askBeforeLoadingImages(injector, onAsk);
  await vi.waitFor(() => expect(onAsk).toHaveBeenCalledOnce());
  expect(loaded).toEqual([]);
  // The image of a replaced formula would cover the new text.
  const cellValue = { 1: { 1: { v: 'Oak', f: null } } };
  await commands.executeCommand(SetRangeValuesMutation.id, { unitId: 'w', subUnitId: 'Prices', cellValue });
  onAsk.mock.calls[0]?.[0]();
  // The first calculation can still be running, and loads the image again.
  await vi.waitFor(() => expect(new Set(loaded)).toEqual(new Set(['https://shop.example/?price=4200'])));
  close();
});

test('loads the images in cells from other websites only after the user has agreed', async () => {
  const { injector, close } = openTestWorkbook({ Prices: {} });
  const onAsk = vi.fn<(load: () => void) => void>();
  askBeforeLoadingImages(injector, onAsk);
  const images = new ImageCacheMap(injector);
  const draw = () => {
    images.getImage(ImageSourceType.BASE64, 'data:image/png;base64,AA==', draw);
    images.getImage(ImageSourceType.URL, 'https://shop.example/logo', draw);
    // The type is part of the stored sheet, so it can be wrong.
    images.getImage(ImageSourceType.BASE64, 'https://shop.example/seal', draw);
  };
  draw();
  await vi.waitFor(() => expect(loaded).toEqual(['data:image/png;base64,AA==']));
  expect(onAsk).toHaveBeenCalledOnce();
  onAsk.mock.calls[0]?.[0]();
  await vi.waitFor(() =>
    expect(loaded.slice(1).sort()).toEqual(['https://shop.example/logo', 'https://shop.example/seal']),
  );
  close();
});

test('never loads images for texts and backgrounds from other websites', () => {
  vi.stubGlobal('document', { createElement: () => new FakeImage() });
  const background = Object.create(DocBackground.prototype);
  const texts = DocumentsSpanAndLineExtensionRegistry.getData().find((part) => '_getTextFillImage' in part);
  for (const address of ['https://shop.example/logo', 'data:image/png;base64,AA==']) {
    background._drawPageBackgroundImage({}, address, 10, 10);
    texts._getTextFillImage(address);
  }
  expect(loaded).toEqual(['data:image/png;base64,AA==', 'data:image/png;base64,AA==']);
});
