// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { AI_TOOLS } from '../ai/allTools.ts';
import { changeToolState, openToolState, type ToolState, useToolState } from '../ai/kit/page/toolState.ts';
import { registerAiTools } from '../ai/tools/registry.ts';
import { IMAGE_EDITOR_TOOLS } from '../imageEditor/ai/editorTools.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const first = { assetId: 'first', name: '', boardId: 'board', nodeId: 'first' };
const second = { assetId: 'second', name: '', boardId: 'board', nodeId: 'second' };

const Settings = ({ tool }: { tool: string }) => JSON.stringify(useToolState(tool).settings);

/** Settings of each page: those for all pictures, and those that only fit the picture they were chosen for. */
const SETTINGS: Readonly<Record<string, { common: object; ofPicture: object }>> = {
  detailEdit: { common: { wishes: 'brighter' }, ofPicture: { sketchPrompt: 'a lamp here', domain: 'exterior' } },
  materialVisualizer: { common: { mode: 'rendered' }, ofPicture: { surfaces: [], cage: {} } },
  stylise: { common: { wishes: 'softer lines' }, ofPicture: {} },
  upscale: { common: { optionId: '2x' }, ofPicture: {} },
  cutOut: { common: {}, ofPicture: {} },
  erase: { common: {}, ofPicture: { maskAssetId: 'mask' } },
  retouch: { common: {}, ofPicture: { exposure: 40, toneReference: 'photo' } },
  perspective: { common: {}, ofPicture: { vertical: 30 } },
  texture: { common: {}, ofPicture: { region: {} } },
  seamless: { common: {}, ofPicture: {} },
  tiles: { common: { groutPattern: 'herringbone' }, ofPicture: {} },
  pbr: { common: {}, ofPicture: {} },
  model: { common: { quadMesh: true }, ofPicture: { views: {} } },
  video: { common: { wishes: 'slow' }, ofPicture: { endAssetId: 'end' } },
  focusExtend: { common: { prompt: 'a garden' }, ofPicture: { sourceRect: {} } },
};

const ALL_TOOLS = [...AI_TOOLS, ...IMAGE_EDITOR_TOOLS];

it.each(ALL_TOOLS.filter(({ page, takesNoPicture }) => page && !takesNoPicture).map(({ id }) => id))(
  'keeps the settings of %s that belong to a picture with that picture',
  async (tool) => {
    registerAiTools(ALL_TOOLS);
    const { common, ofPicture } = SETTINGS[tool] ?? {};
    const screen = document.createElement('div');
    await act(async () => createRoot(screen).render(<Settings tool={tool} />));
    const settings = () => JSON.parse(screen.textContent);
    const open = (source: ToolState['source']) => act(async () => openToolState(tool, { source }));
    await act(async () => changeToolState(tool, { source: first, settings: { ...common, ...ofPicture } }));
    await open(second);
    expect(settings()).toEqual(common);
    await open(first);
    expect(settings()).toEqual({ ...common, ...ofPicture });
    await open(null);
    expect(settings()).toEqual(common);
  },
);
