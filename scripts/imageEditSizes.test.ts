/** Sends edits of photos in many shapes through the windows and the main process, which check the sizes separately. */
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { handleDetailEditPrepareProviderInput } from '../src/main/services/ai/images/providerInput/providerInputs.ts';
import { createGeminiImageServerBridge } from '../src/main/services/ai/submits/geminiImageServerBridge.ts';
import { createRenderSubmit } from '../src/main/services/ai/submits/renderHandler.ts';
import { createTestHost, USER } from '../src/main/services/ai/submits/testHost.ts';
import { plainPicture } from '../src/main/services/file/assets/images/testPictures.ts';
import { AI_TOOLS } from '../src/renderer/ai/allTools.ts';
import { editEnginesFor, IMAGE_SIZES } from '../src/renderer/ai/tools/quality.ts';
import { buildClientRoi, buildMaskRegionPlan } from '../src/renderer/ai/visualizer/request/maskRegion.ts';
import { REGION_IMAGES } from '../src/renderer/ai/visualizer/submitVisualizer.ts';
import type { BoardAssets } from '../src/renderer/board/assets/boardAssets.ts';
import type { InvokeMain } from '../src/renderer/bridge/index.ts';
import { IMAGE_EDITOR_TOOLS } from '../src/renderer/imageEditor/ai/editorTools.ts';
import type { PlainRecord, Size } from '../src/shared/board/model.ts';
import type { HistoryEntry } from '../src/shared/history/historyEntry.ts';

for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});

// Windows have this method, but the Node.js of the tests doesn't.
Object.assign(Uint8Array.prototype, {
  toBase64(this: Uint8Array) {
    return Buffer.from(this).toString('base64');
  },
});

/** Measures pictures like the element of the browser. */
vi.stubGlobal(
  'Image',
  class {
    naturalWidth = 0;
    naturalHeight = 0;
    onload = () => {};
    set src(address: string) {
      void sharp(Buffer.from(address.replace(/^.*,/, ''), 'base64'))
        .metadata()
        .then(({ width, height }) => {
          Object.assign(this, { naturalWidth: width, naturalHeight: height });
          this.onload();
        });
    }
  },
);

const TOOLS = [...AI_TOOLS, ...IMAGE_EDITOR_TOOLS];

/**
 * Shapes from 1:3 to 3:1 in an order that repeats, and with sides that are no round numbers. Many are tiny, because
 * rounding to whole pixels changes their shape most.
 */
function photoOf(index: number): Size {
  const ratio = 3 ** (((index * 0.618_034) % 1) * 2 - 1);
  const side = 4 + Math.floor(800 * ((index * 0.754_878) % 1) ** 3);
  return ratio > 1
    ? { width: Math.floor(side * ratio), height: side }
    : { width: side, height: Math.floor(side / ratio) };
}

interface Edit {
  tool: string;
  photo: Size;
  quality: { tier: string; size: string };
  /** Replaces the settings of the tool. */
  reopened?: PlainRecord;
}

async function submit({ tool, photo, quality, reopened }: Edit) {
  const pictures = new Map<string, Size>([
    ['photo', photo],
    ['mask', photo],
  ]);
  const read = async (assetId: string) => {
    const size = pictures.get(assetId);
    if (!size) throw new Error(`There is no picture "${assetId}".`);
    return plainPicture(size).png().toBuffer();
  };
  const area = { id: 'a', label: 'Sofa', prompt: 'red', maskAssetId: 'mask', reference: null };
  const settings: Record<string, () => object> = {
    detailEdit: () => ({ areas: [area] }),
    imgEdit: () => ({ requests: [area] }),
    stylise: () => ({ presetId: 'pencil-sketch' }),
    focusExtend: () => ({ mode: 'focus', dimensions: photo, prompt: 'more detail' }),
    materialVisualizer: () => {
      // A narrow strip of the wall.
      const alpha = Uint8Array.from({ length: photo.width * photo.height }, (_, at) =>
        at < photo.width * 9 ? 255 : 0,
      );
      const plan = buildMaskRegionPlan({ ...photo, alpha }, photo, quality);
      if (!plan) throw new Error('Nothing is selected.');
      for (const { key } of REGION_IMAGES) {
        pictures.set(key, key === 'compositeMask' ? plan.outputPlan.outputRect : plan.providerSize);
      }
      return {
        surfaces: [{ id: '1', type: 'wall' }],
        region: { clientRoi: buildClientRoi(plan), images: REGION_IMAGES.map(({ key }) => ({ key, assetId: key })) },
      };
    },
  };
  const own = { ...quality, ...photo, ...settings[tool]?.() } as PlainRecord;
  const test = createTestHost();
  const render = createRenderSubmit(test.host, createGeminiImageServerBridge(test.host));
  const handlers: Record<string, (request: never) => Promise<unknown>> = {
    'detail-edit:prepare-provider-input': handleDetailEditPrepareProviderInput,
    'render:submit': render,
  };
  const answer = await TOOLS.find(({ id }) => id === tool)?.submit?.({
    request: { jobId: 'job', tempTaskId: 'task', boardId: 'board', expectedUserId: USER },
    settings: reopened ?? own,
    source: { nodeId: 'node', assetId: 'photo' },
    assets: {
      loadAsset: async (assetId: string) => `data:image/png;base64,${(await read(assetId)).toString('base64')}`,
      readFile: async (assetId: string) => new Blob([new Uint8Array(await read(assetId))], { type: 'image/png' }),
    } as unknown as BoardAssets,
    invoke: ((channel: string, request: never) => handlers[channel]?.(request)) as InvokeMain,
  });
  return { error: answer?.success ? null : (answer?.error ?? 'no answer'), sent: test.sent[0] ?? {} };
}

it.each([
  ['detailEdit', 40],
  ['imgEdit', 40],
  ['stylise', 20],
  ['focusExtend', 20],
  // Its pictures have the size of the result, so each request takes longer.
  ['materialVisualizer', 8],
])('accepts photos of all shapes with every model and size that %s offers', async (tool, photos) => {
  const refused: string[] = [];
  for (let index = 0; index < photos; index += 1) {
    const photo = photoOf(index);
    for (const { tier } of editEnginesFor(photo)) {
      for (const size of IMAGE_SIZES) {
        const { error } = await submit({ tool, photo, quality: { tier, size } }).catch((failure) => ({
          error: failure,
        }));
        if (error) refused.push(`${photo.width} x ${photo.height}, ${tier} ${size}: ${error}`);
      }
    }
  }
  expect(refused).toEqual([]);
});

it.each(['detailEdit', 'imgEdit', 'stylise', 'focusExtend', 'materialVisualizer'])(
  'repeats the same request with the settings that the history has of %s',
  async (tool) => {
    const photo = { width: 900, height: 600 };
    for (const tier of ['performance', 'gpt-image-2.5-sunburst']) {
      const edit = { tool, photo, quality: { tier, size: '2K' } };
      const { sent } = await submit(edit);
      const { img2imgEdit, requestPolicy, prompt } = sent;
      const entry = { options: { img2imgEdit, requestPolicy, prompt } } as unknown as HistoryEntry;
      const reopened = TOOLS.find(({ id }) => id === tool)?.restore?.(entry) ?? {};
      const again = await submit({ ...edit, reopened });
      expect(again.sent).toMatchObject({ prompt, requestPolicy });
    }
  },
);
