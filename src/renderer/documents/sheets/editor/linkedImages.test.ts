import { CalculationMode, SetRangeValuesMutation } from '@univerjs/preset-sheets-core';
import { afterEach, expect, test, vi } from 'vitest';
import { askBeforeLoadingImages } from './linkedImages.ts';
import { openTestWorkbook } from './testWorkbook.ts';

afterEach(() => vi.unstubAllGlobals());

test('loads the images of formulas only after the user has agreed', async () => {
  const loaded: string[] = [];
  class FakeImage {
    set src(address: string) {
      loaded.push(address);
    }
  }
  vi.stubGlobal('Image', FakeImage);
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
