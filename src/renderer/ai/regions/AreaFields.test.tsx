// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
vi.mock('../../ui/index.ts', () => ({
  addToast: vi.fn(),
  Button: ({ children }: { children: string }) => <button type="button">{children}</button>,
  IconButton: () => null,
  TextArea: () => null,
}));
vi.mock('../../board/figures/FigureLookFields.tsx', () => ({ FigurePicker: () => null }));
vi.mock('../kit/page/SettingFields.tsx', () => ({ SettingSection: ({ children }: { children: unknown }) => children }));
vi.mock('../kit/source/PictureGrid.tsx', () => ({ Thumbnail: () => null }));
vi.mock('../kit/source/SourcePicker.tsx', () => ({ SourcePicker: () => null }));
vi.mock('../kit/source/sourceAssets.ts', () => ({ assetsOfBoard: () => null }));
vi.mock('./figures/FigureFields.tsx', () => ({ FigureFields: () => null }));
vi.mock('./areaName.ts', () => ({ areaName: () => '' }));
const saved = Promise.withResolvers<void>();
vi.mock('../kit/source/sourcePicture.ts', () => ({
  sourceOfFile: async ({ name }: File) => saved.promise.then(() => ({ assetId: name, name })),
  referencePicture: async (picture: object) => picture,
}));

import { AreaFields } from './AreaFields.tsx';
import { type Areas, addArea, NO_AREAS } from './areas.ts';
import { changeAreas } from './useAreas.ts';

test('keeps a dropped reference image although the user has chosen another area while it was being saved', async () => {
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  let areas: Areas = NO_AREAS;
  const change = (edit: (before: Areas) => Areas) =>
    act(async () => {
      changeAreas('photo', (before) => (areas = edit(before)));
      root.render(
        <AreaFields
          areasKey="photo"
          areas={areas}
          boardId={null}
          analysis={{ canStart: false } as never}
          sketchPrompt=""
          onSketchPrompt={() => {}}
        />,
      );
    });
  await change((before) => addArea(before, 'sofa'));
  const drop = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), {
    dataTransfer: { files: [new File([''], 'linen')] },
  });
  await act(async () => screen.querySelector('[data-source-drop]')?.dispatchEvent(drop));
  await change((before) => addArea(before, 'lamp'));
  await act(async () => saved.resolve());
  await change((before) => before);
  expect(areas.facts.sofa?.reference).toEqual({ assetId: 'linen', label: 'linen' });
  expect(areas.facts.lamp?.reference).toBeNull();
  act(() => root.unmount());
});
